// What one session has been asked for, and what has come of it. A message that must not come fails the run, with the
// story of its operation. Any thread may call it.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "kit_correlationid.h"
#include "kit_message.h"

namespace Tarnwell::stress {

enum Kind { OPEN, REQUEST, TOKEN, AUTHORIZATION, SUBSCRIPTION, TEMPLATE, REGISTRATION, TOPIC };

using Tally = std::map<std::string, int64_t>;  // of messages, by their types

class Ledger {
public:
    // An id of type POINTER. Beside the pointer, which a later operation may have again, it names its own operation.
    struct Ticket {
        kit::Id id;
        Kind kind;
        int subject;  // the number of its topic or identity
    };

    // The function is called whenever the library gives back a copy of an id.
    explicit Ledger(std::function<void()> onRelease) : d_onRelease(std::move(onRelease)) {}

    // ---- What the program does

    Ticket enter(Kind kind, const std::string& what, int subject = 0, const Ticket* predecessor = nullptr);
    void noteResult(const Ticket& ticket, int code);  // of the call that was to begin it
    void excuse(const Ticket& ticket);                // before it is cancelled: it needs no outcome any more
    void note(const std::string& line, const Ticket* ticket = nullptr);

    // One that was accepted, lately or still open. No other thread gets it, unless it is put back.
    std::optional<Ticket> takeAny();
    void putBack(const Ticket& ticket);

    // ---- What the library does

    void check(const kit::Message& message);

    // ---- How things stand

    int numOpen() const;
    bool hasOpen(Kind kind, int subject) const;
    bool hasLost(Kind kind) const;               // one that was accepted has ended, or was given up
    std::string whatIsMissing(int epoch) const;  // an outcome, or a tick of this epoch; empty for nothing
    void addTo(Tally* tally) const;
    [[noreturn]] void failWithStory(const std::string& finding) const;  // of the session
    int numCopiesOfIds() const { return d_numCopies; }

private:
    struct Operation {
        Kind kind;
        int subject;
        bool isRefused = false, isExcused = false, hasOutcome = false, hasEnded = false;
        int epoch = 0;                          // of its newest tick
        std::map<int, int64_t> sequences = {};  // of the last tick, by stream

        bool isOpen() const { return !isRefused && !isExcused && !hasEnded; }
    };
    static constexpr int NOBODY = -1;

    static int manage(zrkapi_ManagedPointer* target, const zrkapi_ManagedPointer* source, int operation);
    static int numberOf(const zrkapi_CorrelationId& id);
    static const char* apply(const kit::Message& message, Operation* operation);
    static const char* applyTick(const kit::Message& tick, Operation* operation);
    std::string storyOf(int number) const;

    const std::function<void()> d_onRelease;
    std::atomic<int> d_numCopies = 0;

    mutable std::mutex d_mutex;
    std::deque<Operation> d_operations;  // by number
    std::vector<Ticket> d_accepted;
    Tally d_tally;
    std::vector<std::pair<int, std::string>> d_diary;  // with the number of the operation
};

}  // namespace Tarnwell::stress
