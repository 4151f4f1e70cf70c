#include "network_marketdata.h"

#include <algorithm>
#include <cmath>
#include <istream>

#include "network_securities.h"

namespace Tarnwell::network {
namespace {

constexpr double HALF_SPREAD = 0.125;
constexpr size_t MAX_BYTES_WAITING = 1 << 20;
constexpr int MAX_TICKS_AT_ONCE = 10'000;

// Nothing for a topic that isn't below "/ticker/".
std::optional<std::string_view> symbolOf(std::string_view topic) {
    static const std::string prefix = MarketData::topic("");
    if (!topic.starts_with(prefix)) return {};
    topic.remove_prefix(prefix.size());
    return topic.substr(0, topic.find('?'));
}

// The packets for one client, to be written at once.
struct Parcel {
    bool isCongested = false;
    Ticks ticks;
    std::string packets;

    void endPacket() {
        if (ticks.count() > 0) ticks.moveTo(&packets);
    }
};

}  // namespace

// Up and down around the close, in eighths.
double MarketData::Quotes::last() const { return close + static_cast<double>(sequence * 5 % 9 - 4) / 8; }

Tick MarketData::Quotes::next() {
    ++sequence;
    Tick quote(QUOTE);
    quote.add(BID, last() - HALF_SPREAD).add(ASK, last() + HALF_SPREAD).add(LAST, last()).add(SEQUENCE, sequence);
    return quote;
}

MarketData::MarketData(Server* server) : d_server(*server), d_metadata(server->subject<Metadata>()) {
    d_metadata.define(definitionOf("mktdata"));
    server->subject<Streams>().addSource(this);
    server->addCommand("feed RATE [EVENTS]", "sends so many ticks a second, with so many in a packet",
                       [this](std::istream& arguments, std::ostream&) {
                           double rate = 0;
                           int numEvents = 0;
                           arguments >> rate >> numEvents;
                           feed(rate, std::max(numEvents, 1));
                       });
}

bool MarketData::has(const std::string& uts) const {
    if (const auto symbol = symbolOf(uts)) return findSecurity(*symbol);
    const std::string service = uts.substr(0, uts.find('/', uts.find('/', 2) + 1));
    return service == NAME || d_metadata.findService(service);
}

void MarketData::start(const Stream& stream) {
    const Security* const security = findSecurity(symbolOf(stream.uts).value_or(""));
    Quotes& quotes = d_quotes[stream.handle] = {stream, security ? security->close : 100};
    if (d_ticksAtOnce && stream.wantsTicks) stream.send(quotes.next());
}

void MarketData::recap(const Stream& stream) {
    const Quotes& quotes = d_quotes.at(stream.handle);
    const double last = quotes.last();
    Tick tick(SOLICITED_RECAP);
    const auto endFragment = [&](Tick::Fragment fragment) {
        if (d_recapsInFragments)
            stream.send(std::exchange(tick, Tick(SOLICITED_RECAP)).recap(Tick::SOLICITED, fragment));
    };
    tick.add(BID, last - HALF_SPREAD);
    endFragment(Tick::START);
    tick.add(ASK, last + HALF_SPREAD);
    endFragment(Tick::INTERMEDIATE);
    tick.add(LAST, last).add(SEQUENCE, quotes.sequence);
    stream.send(tick.recap(Tick::SOLICITED, d_recapsInFragments ? Tick::END : Tick::WHOLE));
}

void MarketData::tick(int count) {
    run([&] {
        std::map<Peer, std::string> packets;
        for (int i = 0; i < count; ++i) {
            for (auto& [handle, quotes] : d_quotes) {
                const Stream& stream = quotes.stream;
                if (stream.wantsTicks) Ticks().add(stream.id, quotes.next()).moveTo(&packets[stream.peer]);
            }
        }
        for (const auto& [peer, bytes] : packets) peer.sendBytes(bytes);
    });
}

void MarketData::feed(double ticksPerSecond, int ticksPerPacket) {
    run([&] {
        d_feed =
            ticksPerSecond > 0 ? std::make_shared<Feed>(Feed{ticksPerSecond, ticksPerPacket, Clock::now()}) : nullptr;
        feedWhatIsDue(d_feed);
    });
}

void MarketData::feedWhatIsDue(const std::weak_ptr<Feed>& weakFeed) {
    using Seconds = std::chrono::duration<double>;
    const std::shared_ptr<Feed> feed = weakFeed.lock();
    if (!feed) return;
    const Clock::time_point now = Clock::now();
    const double numDue = std::floor(Seconds(now - feed->due).count() * feed->ticksPerSecond) + 1;
    feed->due += std::chrono::duration_cast<Clock::duration>(Seconds(numDue / feed->ticksPerSecond));

    std::map<Peer, Parcel> parcels;
    auto position = d_quotes.upper_bound(d_lastFed);
    for (int i = 0; i < std::min<double>(numDue, MAX_TICKS_AT_ONCE) && !d_quotes.empty(); ++i, ++position) {
        if (position == d_quotes.end()) position = d_quotes.begin();
        d_lastFed = position->first;
        const Stream& stream = position->second.stream;
        const auto [found, isNew] = parcels.try_emplace(stream.peer);
        Parcel& parcel = found->second;
        if (isNew) parcel.isCongested = stream.peer.numBytesWaiting() > MAX_BYTES_WAITING;
        if (parcel.isCongested || !stream.wantsTicks) continue;
        parcel.ticks.add(stream.id, position->second.next());
        if (static_cast<int>(parcel.ticks.count()) == feed->ticksPerPacket) parcel.endPacket();
    }
    for (auto& [peer, parcel] : parcels) {
        parcel.endPacket();
        peer.sendBytes(parcel.packets);
    }
    const auto pause = std::chrono::ceil<std::chrono::milliseconds>(feed->due - now);
    d_server.after(pause, [this, weakFeed] { feedWhatIsDue(weakFeed); });
}

void MarketData::tickAtOnce(bool isOn) {
    run([&] { d_ticksAtOnce = isOn; });
}

int64_t MarketData::numTicksSent() const {
    return run([&] {
        int64_t count = 0;
        for (const auto& [handle, quotes] : d_quotes) count += quotes.sequence;
        return count;
    });
}

void MarketData::recapInFragments(bool isOn) {
    run([&] { d_recapsInFragments = isOn; });
}

}  // namespace Tarnwell::network
