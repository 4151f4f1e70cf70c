/*
 * Each function throws a default-constructed object of one standard exception type, so that
 * callers need neither the throw expression nor the headers that declare those types.
 */
#include "qors_exceptionutil.h"

#include <exception>
#include <new>
#include <typeinfo>

namespace Tarnwell::qors {

void ExceptionUtil::throwBadAlloc() { throw std::bad_alloc(); }
void ExceptionUtil::throwBadCast() { throw std::bad_cast(); }
void ExceptionUtil::throwBadException() { throw std::bad_exception(); }
void ExceptionUtil::throwBadTypeid() { throw std::bad_typeid(); }
void ExceptionUtil::throwException() { throw std::exception(); }

}  // namespace Tarnwell::qors
