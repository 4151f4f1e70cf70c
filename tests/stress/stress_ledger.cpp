/*
 * Judges each message of a session by the operation whose number its id carries. A call is entered
 * before it is made, its return code is noted afterwards, and check() then leads each message
 * through a small state machine of outcome and end, with a further test of sequence numbers for
 * ticks. One mutex guards operations, accepted tickets, tally and diary, while the count of id
 * copies is atomic and stands apart. A broken rule fails the run at once, with the diary lines
 * that concern the operation.
 */
#include "stress_ledger.h"

#include <algorithm>

#include "stress_chance.h"
#include "stress_network.h"
#include "stress_watchdog.h"

namespace Tarnwell::stress {
namespace {

// The place of a message in the life of its operation.
enum Role {
    PROGRESS,   // before the outcome
    BEGINNING,  // an outcome that more may follow
    FINAL,      // an outcome that is the end too
    NEWS,       // after the outcome
    END,        // after the outcome, and the last
    ANY_END,    // the last, and the outcome if there was none
    NOTICE      // at any time before the end
};

// The role depends on the kind as well as the type: RequestFailure is FINAL for a request, but
// ANY_END for an authorization, where it may also come after a success. A pair that isn't listed
// counts as a message of the wrong type.
constexpr struct {
    Kind kind;
    std::string_view type;
    Role role;
} ROLES[] = {{OPEN, "ServiceOpened", FINAL},
             {OPEN, "ServiceOpenFailure", FINAL},
             {REQUEST, "RequestFailure", FINAL},
             {TOKEN, "TokenGenerationSuccess", FINAL},
             {TOKEN, "TokenGenerationFailure", FINAL},
             {AUTHORIZATION, "AuthorizationSuccess", BEGINNING},
             {AUTHORIZATION, "AuthorizationFailure", ANY_END},
             {AUTHORIZATION, "RequestFailure", ANY_END},
             {AUTHORIZATION, "EntitlementChanged", NOTICE},
             {AUTHORIZATION, "AuthorizationRevoked", END},
             {SUBSCRIPTION, "SubscriptionStarted", BEGINNING},
             {SUBSCRIPTION, "SubscriptionFailure", FINAL},
             {SUBSCRIPTION, "SubscriptionStreamsActivated", NEWS},
             {SUBSCRIPTION, "SubscriptionStreamsDeactivated", NEWS},
             {SUBSCRIPTION, "Quote", NEWS},
             {SUBSCRIPTION, "DataLoss", NEWS},
             {SUBSCRIPTION, "SubscriptionTerminated", END},
             {TEMPLATE, "RequestTemplateAvailable", NOTICE},
             {TEMPLATE, "RequestTemplatePending", NOTICE},
             {TEMPLATE, "RequestTemplateTerminated", ANY_END},
             {REGISTRATION, "ServiceRegistered", FINAL},
             {REGISTRATION, "ServiceRegisterFailure", FINAL},
             {TOPIC, "ResolutionSuccess", PROGRESS},
             {TOPIC, "ResolutionFailure", PROGRESS},
             {TOPIC, "TopicCreated", FINAL},
             {TOPIC, "TopicCreateFailure", FINAL}};

std::optional<Role> roleOf(const kit::Message& message, Kind kind) {
    if (kind == REQUEST && message.eventType() == ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE) return PROGRESS;
    if (kind == REQUEST && message.eventType() == ZRKAPI_EVENTTYPE_RESPONSE) return FINAL;
    const std::string type = message.type();
    for (const auto& each : ROLES) {
        if (each.kind != kind || each.type != type) continue;
        // A resubscription is answered under the id of the running subscription. Without this
        // exception a second SubscriptionStarted would be a second outcome, and a
        // SubscriptionFailure would end a stream that goes on. Only a termination keeps its role.
        const bool answersResubscription = kind == SUBSCRIPTION && message.elements().has("resubscriptionId");
        return answersResubscription && each.role != END ? NOTICE : each.role;
    }
    return {};
}

Stamp stampOf(const kit::Message& tick) {
    // The price fields carry whole numbers that identify the tick, so the cast to int drops
    // nothing of meaning.
    return {int(tick["bid"].real()), int(tick["ask"].real()), int(tick["last"].real()), tick["sequence"].integer()};
}

}  // namespace

// ---- Ids

int Ledger::manage(zrkapi_ManagedPointer* target, const zrkapi_ManagedPointer* source, int operation) {
    // The copy must come first, because the next line finds the ledger through the target's user
    // data.
    if (operation == ZRKAPI_POINTER_COPY) *target = *source;
    Ledger& self = *static_cast<Ledger*>(target->userData[0].pointerValue);
    // The callback runs before the count goes down. Whoever sees a count of zero may take it that
    // no callback is still running, and nothing here touches the ledger after a regular decrement.
    if (operation == ZRKAPI_POINTER_DESTROY) self.d_onRelease();
    const int before = self.d_numCopies.fetch_add(operation == ZRKAPI_POINTER_COPY ? 1 : -1, std::memory_order_release);
    // The value before the change is tested: giving back the last copy finds 1 and leaves 0, while
    // finding 0 means one return too many.
    if (before == 0 && operation == ZRKAPI_POINTER_DESTROY) fail("More copies of ids are given back than were made");
    return 0;
}

int Ledger::numberOf(const zrkapi_CorrelationId& id) {
    // The address of manage serves as the mark of our ids. The type is tested first, as only a
    // pointer id has a manager to compare.
    const bool isOurs = id.valueType == ZRKAPI_CORRELATION_POINTER && id.value.pointerValue.manager == manage;
    return isOurs ? id.value.pointerValue.userData[1].intValue : NOBODY;
}

// ---- What the program does

Ledger::Ticket Ledger::enter(Kind kind, const std::string& what, int subject, const Ticket* predecessor) {
    const std::lock_guard lock(d_mutex);
    const int number = static_cast<int>(d_operations.size());
    // A deque keeps its elements in place when it grows at the end. The address of the operation
    // goes into the id, and references to it stay valid.
    Operation& operation = d_operations.emplace_back(Operation{kind, subject});
    d_diary.emplace_back(number, "> " + what + (predecessor ? ", under an id that was cancelled" : ""));

    Ticket ticket{{}, kind, subject};
    ticket.id.valueType = ZRKAPI_CORRELATION_POINTER;
    zrkapi_ManagedPointer& pointer = ticket.id.value.pointerValue;
    // With a predecessor the pointer is the same as in the cancelled id, and only the number in
    // the user data tells the two apart. Late messages for the old id thus still reach the old
    // operation.
    pointer = {predecessor ? predecessor->id.value.pointerValue.pointer : &operation, {}, manage};
    pointer.userData[0].pointerValue = this;
    pointer.userData[1].intValue = number;
    return ticket;
}

void Ledger::noteResult(const Ticket& ticket, int code) {
    // putBack locks the mutex itself, so this has to happen before the lock below. Only now can
    // takeAny hand out the ticket.
    if (code == 0) return putBack(ticket);
    const std::lock_guard lock(d_mutex);
    const int number = numberOf(ticket.id);
    d_operations[number].isRefused = true;
    // The outcome may have come on another thread while the call was still running, so it is
    // looked for here. Messages that come later are caught in apply.
    if (d_operations[number].hasOutcome) fail("A call that was refused has had an outcome" + storyOf(number));
}

void Ledger::excuse(const Ticket& ticket) {
    const std::lock_guard lock(d_mutex);
    d_operations[numberOf(ticket.id)].isExcused = true;
    d_diary.emplace_back(numberOf(ticket.id), "> give up");
}

void Ledger::note(const std::string& line, const Ticket* ticket) {
    const std::lock_guard lock(d_mutex);
    d_diary.emplace_back(ticket ? numberOf(ticket->id) : NOBODY, "> " + line);
}

std::optional<Ledger::Ticket> Ledger::takeAny() {
    const std::lock_guard lock(d_mutex);
    while (!d_accepted.empty()) {
        // Swapping the chosen ticket to the back lets it be removed without moving the others.
        std::swap(d_accepted[below(d_accepted.size())], d_accepted.back());
        const Ticket ticket = d_accepted.back();
        d_accepted.pop_back();
        // Tickets of operations that are no longer open are thrown away here, except for one in
        // ten, which is handed out all the same. Callers must therefore expect a ticket whose
        // operation has ended.
        if (d_operations[numberOf(ticket.id)].isOpen() || oneIn(10)) return ticket;
    }
    return {};
}

void Ledger::putBack(const Ticket& ticket) {
    const std::lock_guard lock(d_mutex);
    d_accepted.push_back(ticket);
}

// ---- What the library does

void Ledger::check(const kit::Message& message) {
    const bool isTick = message.eventType() == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA;
    const std::string text = isTick ? "" : message.text();
    const int numIds = zrkapi_Message_numCorrelationIds(message.handle());
    const std::lock_guard lock(d_mutex);
    // A message counts once, however many ids it has.
    ++d_tally[message.type()];
    // These concern the whole session, so they appear in the story of every operation.
    if (message.eventType() == ZRKAPI_EVENTTYPE_SESSION_STATUS || message == "ServiceDown" || message == "ServiceUp") {
        d_diary.emplace_back(NOBODY, text);
    }
    for (int i = 0; i < numIds; ++i) {
        const zrkapi_CorrelationId id = zrkapi_Message_correlationId(message.handle(), i);
        const int number = numberOf(id);
        // Ids that no ledger made are passed over, for instance that of a service opened without
        // an entry.
        if (number == NOBODY) continue;
        if (id.value.pointerValue.userData[0].pointerValue != this) fail("Under another session's id: " + text);
        Operation& operation = d_operations.at(number);
        const char* finding = apply(message, &operation);
        if (!finding && isTick) finding = applyTick(message, &operation);
        if (finding) fail(finding + (": " + message.text()) + storyOf(number));
        // Added only after the checks, since a failure already quotes the message itself. Ticks
        // are left out of the diary.
        if (!isTick) d_diary.emplace_back(number, text);
    }
}

// These two return what is wrong, or null.
const char* Ledger::apply(const kit::Message& message, Operation* operation) {
    if (operation->isRefused) return "A message for a call that was refused";
    if (operation->hasEnded) return "A message after the end";
    // All requests of an identity hear of this. It ends the one that was sent, while those behind it go on waiting.
    if (message == "AuthorizationRevoked" && !operation->hasOutcome) return operation->isExcused = true, nullptr;
    const std::optional<Role> role = roleOf(message, operation->kind);
    if (!role) return "A message of the wrong type";
    // Take a subscription: SubscriptionStarted sets the outcome, Quote may follow, and
    // SubscriptionTerminated ends it. Another SubscriptionStarted fails here, and a Quote before
    // the first fails on the next line. ANY_END and NOTICE pass both tests.
    if (operation->hasOutcome && (role == PROGRESS || role == BEGINNING || role == FINAL)) return "A second outcome";
    if (!operation->hasOutcome && (role == NEWS || role == END)) return "A message before the outcome";
    if (role != PROGRESS && role != NOTICE) operation->hasOutcome = true;
    operation->hasEnded = role == FINAL || role == END || role == ANY_END;

    // A provider's ticks don't tell by which server they come, and one may be behind the other. Some are lost while the
    // service is down on the subscriber's connection, where the stream stays open.
    const bool isProvided = operation->subject < NUM_PROVIDED_TOPICS;
    const bool hasGap = message == "SubscriptionStreamsActivated" || message == "SubscriptionStreamsDeactivated";
    if (message == "DataLoss" || (isProvided && hasGap)) {
        // With the sequences forgotten, the next tick of each stream counts as its first and may
        // have any number. For topics that aren't provided, only DataLoss allows such a gap.
        operation->sequences.clear();
    }
    return nullptr;
}

const char* Ledger::applyTick(const kit::Message& tick, Operation* operation) {
    const Stamp stamp = stampOf(tick);
    if (stamp.topic != operation->subject) return "A tick under another subscription's id";
    // A recap only has to belong to the right topic. It moves neither the sequence nor the epoch.
    if (zrkapi_Message_recapType(tick.handle()) != ZRKAPI_RECAPTYPE_NONE) return nullptr;
    const auto [last, isFirst] = operation->sequences.try_emplace(stamp.stream, stamp.sequence);
    // After 7, a tick with 8 gives step 1 and is right, 9 gives 2 and means a missing tick, and 7
    // again gives 0 and is out of order. The first tick of a stream is compared with itself, so
    // its step is ignored.
    const int64_t step = stamp.sequence - std::exchange(last->second, stamp.sequence);
    if (!isFirst && step != 1) return step < 1 ? "A tick out of order" : "A tick is missing before this one";
    // The maximum is kept, since a tick of an older epoch may still come on another stream.
    operation->epoch = std::max(operation->epoch, stamp.epoch);
    return nullptr;
}

// ---- How things stand

int Ledger::numOpen() const {
    const std::lock_guard lock(d_mutex);
    return static_cast<int>(std::ranges::count_if(d_operations, &Operation::isOpen));
}

// An operation counts as open from its entry on, even while its outcome is pending.
bool Ledger::hasOpen(Kind kind, int subject) const {
    const std::lock_guard lock(d_mutex);
    return std::ranges::any_of(d_operations, [&](const Operation& operation) {
        return operation.isOpen() && operation.kind == kind && operation.subject == subject;
    });
}

bool Ledger::hasLost(Kind kind) const {
    const std::lock_guard lock(d_mutex);
    return std::ranges::any_of(d_operations, [&](const Operation& operation) {
        return operation.kind == kind && !operation.isRefused && !operation.isOpen();
    });
}

std::string Ledger::whatIsMissing(int epoch) const {
    const std::lock_guard lock(d_mutex);
    for (int number = 0; number < std::ssize(d_operations); ++number) {
        const Operation& operation = d_operations[number];
        if (!operation.isOpen()) continue;
        if (!operation.hasOutcome) return "No outcome" + storyOf(number);
        // Subscriptions alone must show more than an outcome: their newest tick has to be of the
        // given epoch or a later one. Only the first shortfall, by number, is reported.
        if (operation.kind == SUBSCRIPTION && operation.epoch < epoch) return "No ticks" + storyOf(number);
    }
    return "";
}

void Ledger::addTo(Tally* tally) const {
    const std::lock_guard lock(d_mutex);
    // Adds to what is there, so the tallies of several ledgers can be summed in one map.
    for (const auto& [type, count] : d_tally) (*tally)[type] += count;
}

void Ledger::failWithStory(const std::string& finding) const {
    const std::lock_guard lock(d_mutex);
    fail(finding + storyOf(NOBODY));
}

// The caller must hold the mutex. For operation 3, lines of 3 get a star, those of the session are
// only indented, and those of operation 5 are left out.
std::string Ledger::storyOf(int number) const {
    std::string story;
    for (const auto& [whose, line] : d_diary) {
        if (whose == number || whose == NOBODY) story += (whose == number ? "\n  * " : "\n    ") + line;
    }
    return story;
}

}  // namespace Tarnwell::stress
