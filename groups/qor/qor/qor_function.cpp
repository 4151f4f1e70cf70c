/*
 * Instantiates the void() form in full, so that all its non-template members get compiled here.
 */
#include "qor_function.h"

namespace Tarnwell::qor {

template class function<void()>;

}  // namespace Tarnwell::qor
