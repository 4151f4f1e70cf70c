// The service "//zrk/exchange" of apiauth.xml. Its topics are the listed symbols, and each price names the entitlement
// that its viewer needs: 100 for the first symbol of the list, 101 for the second, and so on.
#pragma once

#include <set>

#include "network_streams.h"

namespace Tarnwell::network {

class Exchange final : public Subject, Source {
public:
    static constexpr std::string_view PREFIX = "//zrk/exchange/";
    enum { PRICE_EVENT = 1 };
    enum PriceField { SYMBOL = 1, LAST, EID };

    explicit Exchange(Server* server);

private:
    bool has(const std::string& uts) const override;
    void start(const Stream& stream) override;
    void close(const Stream& stream) override { d_handles.erase(stream.handle); }
    void tick(const Stream& stream);

    Server& d_server;
    std::set<int64_t> d_handles;  // of the open streams
};

}  // namespace Tarnwell::network
