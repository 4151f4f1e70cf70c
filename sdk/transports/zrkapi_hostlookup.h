// Looks up the addresses of a host. The system's resolver takes as long as it likes, and nothing can stop it: so it
// runs on a thread of its own, for which nobody waits.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qavso_ipv4address.h"
#include "qormt_mutex.h"

namespace Tarnwell {

class HostLookup {
public:
    using Addresses = std::vector<qavso::IPv4Address>;              // with port 0; none when the host isn't found
    using Callback = std::function<void(const Addresses& answer)>;  // must not wait

    [[nodiscard]] static std::shared_ptr<HostLookup> begin(const std::string& host);  // null: there is no thread for it

    const std::string& host() const { return d_host; }
    bool hasFailed() const;  // so far it hasn't

    // Runs once: at once when the answer is there, else on the look-up's thread. It takes the place of an earlier one
    // that still waits.
    void await(Callback callback);

private:
    explicit HostLookup(const std::string& host) : d_host(host) {}
    void run();

    const std::string d_host;
    mutable qormt::Mutex d_mutex;
    std::optional<Addresses> d_answer GUARDED_BY(d_mutex);
    Callback d_callback GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
