// The frame of every exported function: arguments are checked in a fixed order, before anything is done or written,
// and no exception leaves the library. A typical one:
//
//     int zrkapi_Event_addRef(const zrkapi_Event* event) {
//         if (int rc = nonNull({{event, "Null event"}})) return rc;
//         return exported([&] { return ...; });
//     }
#pragma once

#include <exception>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "zrkapi_errorutil.h"

namespace Tarnwell {

struct Argument {
    const void* value;
    const char* textWhenNull;
};

// Fails for the first argument that is null; else 0. Every call pays for this: without a loop, the array is never made.
template <size_t size>
int nonNull(const Argument (&arguments)[size]) {
    const char* text = nullptr;
    [&]<size_t... index>(std::index_sequence<index...>) {
        (void)(... || (!arguments[index].value && (text = arguments[index].textWhenNull)));
    }
    (std::make_index_sequence<size>());
    return text ? fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text) : 0;
}

// Texts that an application may leave out, by null or by a length of 0 or less.
inline std::string_view textOrEmpty(const char* text) { return text ? text : ""; }
inline std::string_view textOrEmpty(const char* text, int length) {
    return text && length > 0 ? std::string_view(text, static_cast<size_t>(length)) : "";
}

// Runs the body of an exported function. If it throws, the last error says why and the answer is the failed value.
template <class Body, class Result = std::invoke_result_t<Body>>
Result exported(Body&& body, std::type_identity_t<Result> failed) noexcept {
    try {
        return body();
    } catch (const std::exception& exception) {
        fail(ZRKAPI_ERROR_INTERNAL_ERROR, "%s", exception.what());
    } catch (...) {
        fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Unknown exception");
    }
    return failed;
}

// The same where the failed value is the code of an internal error, null, or nothing.
template <class Body, class Result = std::invoke_result_t<Body>>
Result exported(Body&& body) noexcept {
    if constexpr (std::is_void_v<Result>) {
        exported([&] { return body(), 0; }, 0);
    } else if constexpr (std::is_same_v<Result, int>) {
        return exported(body, ZRKAPI_ERROR_INTERNAL_ERROR);
    } else {
        return exported(body, Result{});
    }
}

// Reads a member of the object behind a handle, or calls a member function without arguments; a string as its text.
// Where no code can be returned, a null handle answers null or 0.
//
//     const char* zrkapi_Constant_description(zrkapi_Constant* constant) {
//         return get(constant, &ConstantImpl::description);
//     }
template <class Handle, class Object, class Member>
auto get(Handle* handle, Member Object::*member) {
    Object* const object = static_cast<Object*>(handle);
    using Result = std::invoke_result_t<Member Object::*, Object&>;
    if constexpr (std::is_same_v<std::remove_cvref_t<Result>, std::string>) {
        static_assert(std::is_reference_v<Result>);
        return object ? std::invoke(member, *object).c_str() : nullptr;
    } else {
        return object ? std::decay_t<Result>(std::invoke(member, *object)) : std::decay_t<Result>();
    }
}

template <class Handle, class Object, class Member>
void set(Handle* handle, Member Object::*member, std::type_identity_t<Member> value) {
    if (handle) static_cast<Object*>(handle)->*member = value;
}

}  // namespace Tarnwell
