// Error codes as exceptions. Whoever uses them catches them: none may leave an exported function or a job.
#pragma once

#include <exception>
#include <string>

namespace Tarnwell::objects {

class Exception : public std::exception {
public:
    explicit Exception(std::string description) : d_description(std::move(description)) {}

    const char* what() const noexcept override { return d_description.c_str(); }

private:
    std::string d_description;
};

// clang-format off
struct DuplicateCorrelationIdException : Exception { using Exception::Exception; };
struct InvalidStateException : Exception { using Exception::Exception; };
struct InvalidArgumentException : Exception { using Exception::Exception; };
struct InvalidConversionException : Exception { using Exception::Exception; };
struct IndexOutOfRangeException : Exception { using Exception::Exception; };
struct NotFoundException : Exception { using Exception::Exception; };
struct FieldNotFoundException : Exception { using Exception::Exception; };
struct UnsupportedOperationException : Exception { using Exception::Exception; };
// clang-format on

struct ExceptionMapper {
    [[noreturn]] static void throwForCode(int code);  // with this thread's description of the code

    static void throwOnError(int code) {
        if (code != 0) throwForCode(code);
    }
};

}  // namespace Tarnwell::objects
