// A board of prices. The library's thread hands each tick to a handler, which only notes it; the main thread prints
// the board once a second, until Ctrl-C.
//
//     quote_board HOST PORT TOPIC...
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "example.h"

namespace {

// Made once: looking an element up by a name is quicker than by a text.
zrkapi_Name* const BID = zrkapi_Name_create("bid");
zrkapi_Name* const ASK = zrkapi_Name_create("ask");
zrkapi_Name* const LAST = zrkapi_Name_create("last");
zrkapi_Name* const DATA_LOSS = zrkapi_Name_create("DataLoss");
zrkapi_Name* const NUM_DROPPED = zrkapi_Name_create("numMessagesDropped");

// Not a number where the message has no such field, or a null one.
double numberOf(zrkapi_Message* message, zrkapi_Name* name) {
    zrkapi_Element* field;
    double value;
    const bool isThere = zrkapi_Element_getElement(zrkapi_Message_elements(message), &field, nullptr, name) == 0 &&
                         zrkapi_Element_getValueAsFloat64(field, &value, 0) == 0;
    return isThere ? value : NAN;
}

// A message that is kept never changes, and any thread may read it.
using KeptMessage = std::shared_ptr<zrkapi_Message>;

KeptMessage keep(zrkapi_Message* message) {
    zrkapi_Message_addRef(message);
    return {message, zrkapi_Message_release};
}

class Board {
public:
    // Each has its place on the board as its correlation id.
    explicit Board(const std::vector<std::string>& topics) {
        for (const std::string& topic : topics) d_rows.push_back({topic});
    }

    // To the topics that have no subscription and should have one: all at first, later those that have lost it.
    void subscribe(zrkapi_Session* session) {
        zrkapi_SubscriptionList* const list = zrkapi_SubscriptionList_create();
        std::unique_lock lock(d_mutex);
        for (size_t i = 0; i < d_rows.size(); ++i) {
            const zrkapi_CorrelationId id = idOf(i);
            if (!std::exchange(d_rows[i].isWanted, false)) continue;
            check(zrkapi_SubscriptionList_add(list, d_rows[i].topic.c_str(), &id, nullptr, nullptr, 0, 0));
        }
        lock.unlock();
        if (zrkapi_SubscriptionList_size(list) > 0) check(zrkapi_Session_subscribe(session, list, nullptr, nullptr, 0));
        zrkapi_SubscriptionList_destroy(list);
    }

    static void handle(zrkapi_Event* event, zrkapi_Session*, void* board) {
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
            static_cast<Board*>(board)->note(message, zrkapi_Event_eventType(event));
        }
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

    void print() const {
        std::unique_lock lock(d_mutex);
        const std::vector<Row> rows = d_rows;
        lock.unlock();  // the handler never waits for the terminal

        printf("\n%-12s %9s %9s %9s %9s %9s %9s %9s\n", "topic", "bid", "ask", "last", "low", "high", "ticks", "lost");
        for (const Row& row : rows) {
            printf("%-12s", row.topic.c_str());
            if (zrkapi_Message* const tick = row.lastTick.get()) {
                for (zrkapi_Name* const name : {BID, ASK, LAST}) printf(" %9.3f", numberOf(tick, name));
                printf(" %9.3f %9.3f %9lld %9lld", row.low, row.high, row.numTicks, row.numLost);
            }
            putchar('\n');
        }
        fflush(stdout);
    }

    bool hasSessionStarted() const { return d_hasSessionStarted; }
    bool hasSessionEnded() const { return d_hasSessionEnded; }

private:
    struct Row {
        std::string topic;
        bool isWanted = true;
        KeptMessage lastTick = nullptr;
        double low = NAN, high = NAN;
        long long numTicks = 0, numLost = 0;
    };

    void note(zrkapi_Message* message, int eventType) {
        const auto place = static_cast<size_t>(zrkapi_Message_correlationId(message, 0).value.intValue);
        if (eventType == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA) {
            const double price = numberOf(message, LAST);
            KeptMessage tick = keep(message);
            const std::lock_guard lock(d_mutex);
            Row& row = d_rows[place];
            row.lastTick.swap(tick);
            row.low = std::fmin(row.low, price);
            row.high = std::fmax(row.high, price);
            ++row.numTicks;
        } else if (zrkapi_Message_messageType(message) == DATA_LOSS) {
            const std::lock_guard lock(d_mutex);
            d_rows[place].numLost += std::llround(numberOf(message, NUM_DROPPED));
        } else if (isEnd(message)) {
            printMessage(message);
            const std::lock_guard lock(d_mutex);
            d_rows[place].isWanted = isWorthRetrying(message);
        } else if (isLastMessage(message)) {
            printMessage(message);
            d_hasSessionEnded = true;
        } else if (hasType(message, "SessionStarted")) {
            d_hasSessionStarted = true;
        }
    }

    mutable std::mutex d_mutex;
    std::vector<Row> d_rows;  // under the mutex
    std::atomic<bool> d_hasSessionStarted = false, d_hasSessionEnded = false;
};

}  // namespace

int main(int argc, char** argv) {
    if (argc < 4) {
        fprintf(stderr, "quote_board HOST PORT TOPIC...\n");
        return 1;
    }
    catchInterrupt();
    Board board({argv + 3, argv + argc});

    zrkapi_SessionOptions* const options = createOptions(argv[1], argv[2]);
    zrkapi_Session* const session = zrkapi_Session_create(options, Board::handle, nullptr, &board);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_Session_startAsync(session));
    for (long long retryTime = 0; !isInterrupted && !board.hasSessionEnded(); board.print()) {
        if (board.hasSessionStarted() && isDue(&retryTime, RETRY_PAUSE_MS)) board.subscribe(session);
        sleep(1);  // or until Ctrl-C
    }
    zrkapi_Session_destroy(session);  // the handler isn't called after that
    return isInterrupted ? 0 : 1;
}
