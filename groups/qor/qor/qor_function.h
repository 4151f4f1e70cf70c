// A callable of any kind, as std::function, for jobs and callbacks. It keeps 48 bytes in place where std::function
// keeps 16: a job is made on one thread and destroyed on another, where memory from the heap costs most.
#pragma once

#include <concepts>
#include <cstddef>
#include <functional>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

namespace Tarnwell::qor {

// Holds one callable behind a fixed signature. The converting constructor puts the callable into
// d_storage, or an OnHeap with a pointer to it if it doesn't fit, and points d_operations at the
// table for the kept type. Calling, copying, moving and destroying go through that table, as the
// type is known nowhere else. A null d_operations means empty, and d_storage is then never read;
// so whoever takes the contents out has to clear the pointer as well.
template <class Signature>
class function;

// Pointers and callables that may hold nothing: made from an empty one, a function is empty too.
template <class Callable>
inline constexpr bool canBeEmpty = std::is_pointer_v<Callable> || std::is_member_pointer_v<Callable>;
template <class Signature>
inline constexpr bool canBeEmpty<std::function<Signature>> = true;
template <class Signature>
inline constexpr bool canBeEmpty<function<Signature>> = true;

template <class Result, class... Arguments>
class function<Result(Arguments...)> {
public:
    function() = default;
    function(std::nullptr_t) {}
    function(const function& other) {
        if (other.d_operations) other.d_operations->copy(d_storage, other.d_storage);
        d_operations = other.d_operations;
    }
    // The source is emptied, because relocate destroys what it held, and its own destructor must
    // not do so again.
    function(function&& other) noexcept : d_operations(std::exchange(other.d_operations, nullptr)) {
        if (d_operations) d_operations->relocate(d_storage, other.d_storage);
    }
    // Without the first condition a non-const function would be wrapped in another one here
    // instead of being copied. The callable is tested as an lvalue, since that is how the table
    // calls it.
    template <class Callable, class Kept = std::decay_t<Callable>>
    requires(!std::same_as<Kept, function> && std::is_invocable_r_v<Result, Kept&, Arguments...>)
        function(Callable&& callable) {
        if constexpr (canBeEmpty<Kept>) {
            if (isEmpty<Kept>(callable)) return;
        }
        if constexpr (fits<Kept>) {
            keep<Kept>(std::forward<Callable>(callable));
        } else {
            keep<OnHeap<Kept>>(std::forward<Callable>(callable));
        }
    }
    ~function() {
        if (d_operations) d_operations->destroy(d_storage);
    }
    // What was held is destroyed last, when this object is whole again.
    function& operator=(function other) noexcept {
        // Takes what was held and leaves this object empty; it is destroyed on return, when the
        // new contents are in place. Since the parameter is a value, a copy that throws does so
        // before anything here has changed, and moving a function onto itself gives it its
        // contents back.
        function previous(std::move(*this));
        d_operations = std::exchange(other.d_operations, nullptr);
        if (d_operations) d_operations->relocate(d_storage, other.d_storage);
        return *this;
    }

    explicit operator bool() const { return d_operations != nullptr; }
    bool operator==(std::nullptr_t) const { return d_operations == nullptr; }

    // Const, yet the callable may change its own state, as d_storage is mutable.
    Result operator()(Arguments... arguments) const {
        if (!d_operations) throw std::bad_function_call();
        return d_operations->call(d_storage, std::forward<Arguments>(arguments)...);
    }

private:
    static constexpr size_t ROOM = 48;

    struct Operations {
        // Arguments taken by value travel on as rvalue references and so aren't moved once more on
        // the way; lvalue references stay what they are.
        Result (*call)(void* callable, Arguments&&... arguments);
        void (*copy)(void* to, const void* from);
        void (*relocate)(void* to, void* from) noexcept;  // moves, and destroys what is left
        void (*destroy)(void* callable) noexcept;
    };

    template <class Kept>
    static bool isEmpty(const Kept& callable) {
        return callable == nullptr;
    }

    // A move that may throw rules out the place inside, however small the callable, because
    // relocate is noexcept. With pointer alignment, 48 bytes still fit and 56 go to the heap.
    template <class Callable>
    static constexpr bool fits = sizeof(Callable) <= ROOM &&
                                 alignof(Callable) <= alignof(void*) && std::is_nothrow_move_constructible_v<Callable>;

    // Being no more than a pointer, it fits in place itself, and relocating it never moves the
    // callable.
    template <class Callable>
    struct OnHeap {
        template <class Source>
        requires(!std::same_as<std::decay_t<Source>, OnHeap>) explicit OnHeap(Source&& source)
            : callable(new Callable(std::forward<Source>(source))) {}
        // Copies the callable and not just the pointer, so that two functions never share state.
        OnHeap(const OnHeap& other) : callable(new Callable(*other.callable)) {}
        OnHeap(OnHeap&&) noexcept = default;

        Result operator()(Arguments... arguments) {
            return std::invoke(*callable, std::forward<Arguments>(arguments)...);
        }

        std::unique_ptr<Callable> callable;
    };

    // One table for each kept type. It contains the copying, so a callable that can only be moved
    // doesn't compile, even if its function is never copied.
    template <class Kept>
    static constexpr Operations OPERATIONS{
        [](void* callable, Arguments&&... arguments) -> Result {
            // Drops whatever the callable returns, so that one returning int can serve a function
            // that returns void.
            if constexpr (std::is_void_v<Result>) {
                std::invoke(*static_cast<Kept*>(callable), std::forward<Arguments>(arguments)...);
            } else {
                return std::invoke(*static_cast<Kept*>(callable), std::forward<Arguments>(arguments)...);
            }
        },
        [](void* to, const void* from) { ::new (to) Kept(*static_cast<const Kept*>(from)); },
        [](void* to, void* from) noexcept {
            ::new (to) Kept(std::move(*static_cast<Kept*>(from)));
            static_cast<Kept*>(from)->~Kept();
        },
        [](void* callable) noexcept { static_cast<Kept*>(callable)->~Kept(); },
    };

    template <class Kept, class Source>
    void keep(Source&& source) {
        ::new (static_cast<void*>(d_storage)) Kept(std::forward<Source>(source));
        // Set after the construction, so that the table is never there without an object.
        d_operations = &OPERATIONS<Kept>;
    }

    const Operations* d_operations = nullptr;
    alignas(void*) mutable std::byte d_storage[ROOM];
};

}  // namespace Tarnwell::qor
