// The service "//zrk/mktdata" of mktdata.xml: the source of quotes. Below "/ticker/" it has the listed securities, and
// elsewhere every topic, also those of other services that the metadata service knows and nobody else has.
#pragma once

#include <chrono>
#include <map>
#include <string>

#include "network_metadata.h"
#include "network_streams.h"

namespace Tarnwell::network {

class MarketData final : public Subject, Source {
public:
    static constexpr const char* NAME = "//zrk/mktdata";
    static constexpr int CODE = 600;
    enum Event { QUOTE = 1, TRADE, SAMPLE, SOLICITED_RECAP = 9999, UNSOLICITED_RECAP, LONG_QUOTE = 70000 };
    enum QuoteField { BID = 1, ASK, LAST, SEQUENCE };

    static std::string topic(const std::string& symbol) { return NAME + ("/ticker/" + symbol); }

    explicit MarketData(Server* server);

    // The quotes of each stream have the sequence numbers 1, 2, 3...

    void tick(int count = 1);  // so many for every stream, now, a packet each
    // So many in all, for one stream after the other; 0 ends that. It holds back for a client that doesn't read.
    void feed(double ticksPerSecond, int ticksPerPacket = 1);
    void tickAtOnce(bool isOn = true);  // right behind the answer that opens a stream
    int64_t numTicksSent() const;       // in the streams that are open

    // A recap has the last quote: whole, or in the three fragments bid, ask, and the rest.
    void recapInFragments(bool isOn = true);

private:
    using Clock = std::chrono::steady_clock;

    struct Quotes {
        Stream stream;
        double close;
        int64_t sequence = 0;

        double last() const;
        Tick next();
    };
    struct Feed {
        double ticksPerSecond;
        int ticksPerPacket;
        Clock::time_point due;  // of the next tick
    };

    bool has(const std::string& uts) const override;
    void start(const Stream& stream) override;
    void close(const Stream& stream) override { d_quotes.erase(stream.handle); }
    void recap(const Stream& stream) override;
    void feedWhatIsDue(const std::weak_ptr<Feed>& feed);

    Server& d_server;
    Metadata& d_metadata;
    std::map<int64_t, Quotes> d_quotes;  // by handle
    std::shared_ptr<Feed> d_feed;
    int64_t d_lastFed = 0;  // a handle
    bool d_ticksAtOnce = false;
    bool d_recapsInFragments = false;
};

}  // namespace Tarnwell::network
