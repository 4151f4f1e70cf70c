#include "zrkapi_sessionparametersimpl.h"

#include <climits>
#include <tuple>
#include <type_traits>

#include "a_pcre2_regex.h"
#include "qorim_printer.h"
#include "zrkapi_print.h"

using namespace Tarnwell;

namespace {

using Options = zrkapi_SessionOptions;

// The printed form. Some options have two names or two lines in it.
constexpr std::tuple s_attributes{
    std::pair("defaultServices", &Options::defaultServices),
    std::pair("defaultSubscriptionService", &Options::defaultSubscriptionService),
    std::pair("defaultTopicPrefix", &Options::defaultTopicPrefix),
    std::pair("allowMultiCorrelatorsPerMsg", &Options::allowMultipleCorrelatorsPerMsg),
    std::pair("connectTimeout", &Options::connectTimeout),
    std::pair("clientMode", &Options::clientMode),
    std::pair("maxPendingRequests", &Options::maxPendingRequests),
    std::pair("autoRestartOnDisconnection", &Options::autoRestartOnDisconnection),
    std::pair("authenticationOptions", &Options::authenticationOptions),
    std::pair("numStartAttempts", &Options::numStartAttempts),
    std::pair("reconnectionInterval", &Options::reconnectionInterval),
    std::pair("defaultKeepAliveInactivityTime", &Options::defaultKeepAliveInactivityTime),
    std::pair("defaultKeepAliveResponseTimeout", &Options::defaultKeepAliveResponseTimeout),
    std::pair("serviceCheckTimeout", &Options::serviceCheckTimeout),
    std::pair("serviceDownloadTimeout", &Options::serviceDownloadTimeout),
    std::pair("maxPendingEvents", &Options::maxEventQueueSize),
    std::pair("slowConsumerWarningHiWaterMark", &Options::slowConsumerWarningHiWaterMark),
    std::pair("slowConsumerWarningLoWaterMark", &Options::slowConsumerWarningLoWaterMark),
    std::pair("compat33x", &Options::compat33x),
    std::pair("keepAliveEnabled", &Options::keepAliveEnabled),
    std::pair("serverAddress", &Options::serverAddresses),
    std::pair("allowMultipleCorrelatorsPerMsg", &Options::allowMultipleCorrelatorsPerMsg),
    std::pair("autoRestartOnDisconnection", &Options::autoRestartOnDisconnection),
    std::pair("recordSubscriptionDataReceiveTimes", &Options::recordSubscriptionDataReceiveTimes),
    std::pair("flushPublishedEventsTimeout", &Options::flushPublishedEventsTimeout),
};

int checkOptions(const Options* options) { return nonNull({{options, "Null SessionOptions"}}); }

// The exported functions are one-liners over these: read a member, set it as given, within limits, or to a text. Null
// options are an error, also where no code can be returned: the last error says so.

template <class Member>
auto getOption(const Options* options, Member Options::*member) {
    if constexpr (std::is_same_v<Member, std::string>) {
        return checkOptions(options) ? nullptr : (options->*member).c_str();
    } else {
        using Result = std::conditional_t<std::is_same_v<Member, bool>, int, Member>;
        return checkOptions(options) ? Result() : Result(options->*member);
    }
}

template <class Member>
int setOption(Options* options, Member Options::*member, std::type_identity_t<Member> value) {
    if (int rc = checkOptions(options)) return rc;
    options->*member = value;
    return 0;
}

int setInRange(Options* options, int Options::*member, int64_t value, int minimum, int maximum, const char* refusal) {
    if (int rc = checkOptions(options)) return rc;
    if (value < minimum || value > maximum) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", refusal);
    options->*member = static_cast<int>(value);
    return 0;
}

int setText(Options* options, std::string Options::*member, const char* text, const char* refusalOfNull) {
    if (int rc = checkOptions(options)) return rc;
    if (int rc = nonNull({{text, refusalOfNull}})) return rc;
    return exported([&] { return options->*member = std::string(text), 0; });
}

}  // namespace

void ServerAddress::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("host", host);
    printer.printAttribute("port", port);
    printer.end();
}

void zrkapi_SessionOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    std::apply([&](const auto&... row) { (printer.printAttribute(row.first, this->*row.second), ...); }, s_attributes);
    if (tlsOptions) printer.printAttribute("tlsOptionsImpl", *tlsOptions);
    printer.end();
}

std::ostream& operator<<(std::ostream& stream, const zrkapi_SessionOptions& options) {
    stream << "SessionParameters: ";
    options.print(stream);
    return stream;
}

zrkapi_SessionOptions* zrkapi_SessionOptions_create() {
    return exported([] { return new Options; });
}

zrkapi_SessionOptions* zrkapi_SessionOptions_duplicate(const zrkapi_SessionOptions* options) {
    return exported([&] { return options ? new Options(*options) : nullptr; });
}

void zrkapi_SessionOptions_destroy(zrkapi_SessionOptions* options) { delete options; }

void zrkapi_SessionOptions_copy(zrkapi_SessionOptions* destination, const zrkapi_SessionOptions* source) {
    if (checkOptions(destination) || checkOptions(source)) return;
    exported([&] { *destination = Options(*source); });
}

int zrkapi_SessionOptions_print(const zrkapi_SessionOptions* options, zrkapi_StreamWriter writer, void* stream,
                                int level, int spacesPerLevel) {
    if (int rc = checkOptions(options)) return rc;
    return printTo(writer, stream, [&](std::ostream& out) { options->print(out, level, spacesPerLevel); });
}

int zrkapi_SessionOptions_setServerHost(zrkapi_SessionOptions* options, const char* host) {
    if (int rc = checkOptions(options)) return rc;
    return zrkapi_SessionOptions_setServerAddress(options, host, options->serverAddresses[0].port, 0);
}

int zrkapi_SessionOptions_setServerPort(zrkapi_SessionOptions* options, unsigned short port) {
    if (int rc = checkOptions(options)) return rc;
    options->serverAddresses[0].port = port;
    return 0;
}

int zrkapi_SessionOptions_setServerAddress(zrkapi_SessionOptions* options, const char* host, unsigned short port,
                                           size_t index) {
    if (int rc = checkOptions(options)) return rc;
    std::vector<ServerAddress>& addresses = options->serverAddresses;
    if (index > addresses.size()) return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Server index out of range");
    if (int rc = nonNull({{host, "Null ServerHost"}})) return rc;
    if (!*host) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Empty ServerHost");
    return exported([&] {
        ServerAddress address{host, port};  // the host may be a text of this very list
        if (index == addresses.size()) {
            addresses.push_back(std::move(address));
        } else {
            addresses[index] = std::move(address);
        }
        return 0;
    });
}

int zrkapi_SessionOptions_removeServerAddress(zrkapi_SessionOptions* options, size_t index) {
    if (int rc = checkOptions(options)) return rc;
    std::vector<ServerAddress>& addresses = options->serverAddresses;
    if (index == 0 || index >= addresses.size()) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Server index out of range");
    }
    addresses.erase(addresses.begin() + static_cast<ptrdiff_t>(index));
    return 0;
}

int zrkapi_SessionOptions_getServerAddress(zrkapi_SessionOptions* options, const char** host, unsigned short* port,
                                           size_t index) {
    if (int rc = checkOptions(options)) return rc;
    if (int rc = nonNull({{host, "Null ServerHostPtr"}, {port, "Null ServerPortPtr"}})) return rc;
    if (index >= options->serverAddresses.size()) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Server index out of range");
    }
    const ServerAddress& address = options->serverAddresses[index];
    *host = address.host.c_str();
    *port = address.port;
    return 0;
}

const char* zrkapi_SessionOptions_serverHost(zrkapi_SessionOptions* options) {
    return checkOptions(options) ? nullptr : options->serverAddresses[0].host.c_str();
}

int zrkapi_SessionOptions_serverPort(zrkapi_SessionOptions* options) {
    return checkOptions(options) ? 0 : options->serverAddresses[0].port;
}

int zrkapi_SessionOptions_numServerAddresses(zrkapi_SessionOptions* options) {
    return checkOptions(options) ? 0 : static_cast<int>(options->serverAddresses.size());
}

int zrkapi_SessionOptions_setDefaultServices(zrkapi_SessionOptions* options, const char* services) {
    return setText(options, &Options::defaultServices, services, "Null DefaultServices");
}

int zrkapi_SessionOptions_setDefaultSubscriptionService(zrkapi_SessionOptions* options, const char* service) {
    if (int rc = checkOptions(options)) return rc;
    if (int rc = nonNull({{service, "Null DefaultSubscriptionService"}})) return rc;
    return exported([&] {
        a_pcre2::RegEx serviceName;
        if (serviceName.prepare(nullptr, nullptr, "^//[-_.a-zA-Z0-9]+/[-_.a-zA-Z0-9]+$",
                                a_pcre2::RegEx::dollarEndOnly) ||
            serviceName.match(service)) {
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Ill formed SubscriptionService");
        }
        options->defaultSubscriptionService = std::string(service);
        return 0;
    });
}

void zrkapi_SessionOptions_setDefaultTopicPrefix(zrkapi_SessionOptions* options, const char* prefix) {
    if (checkOptions(options)) return;
    exported([&] {
        std::string normalized(textOrEmpty(prefix));
        if (!normalized.starts_with('/')) normalized.insert(0, 1, '/');
        if (!normalized.ends_with('/')) normalized += '/';
        options->defaultTopicPrefix = std::move(normalized);
    });
}

void zrkapi_SessionOptions_setAuthenticationOptions(zrkapi_SessionOptions* options, const char* text) {
    setText(options, &Options::authenticationOptions, text ? text : "", nullptr);
}

void zrkapi_SessionOptions_setClientMode(zrkapi_SessionOptions* options, int mode) {
    constexpr int compat33x = 16;
    if (checkOptions(options)) return;
    options->clientMode = mode & ~compat33x;
    options->compat33x = mode & compat33x;
}

int zrkapi_SessionOptions_setSlowConsumerWarningHiWaterMark(zrkapi_SessionOptions* options, float fraction) {
    if (int rc = checkOptions(options)) return rc;
    // Written so that a fraction that is no number is refused.
    if (!(fraction > 0)) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "hiWaterMark should be greater than 0.");
    if (!(fraction <= 1)) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "hiWaterMark cannot be greater than 1.");
    options->slowConsumerWarningHiWaterMark = fraction;
    return 0;
}

int zrkapi_SessionOptions_setSlowConsumerWarningLoWaterMark(zrkapi_SessionOptions* options, float fraction) {
    if (int rc = checkOptions(options)) return rc;
    if (!(fraction >= 0)) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "loWaterMark cannot be less than 0.");
    if (!(fraction < 1)) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "loWaterMark should be less than 1.");
    options->slowConsumerWarningLoWaterMark = fraction;
    return 0;
}

int zrkapi_SessionOptions_setConnectTimeout(zrkapi_SessionOptions* options, unsigned int ms) {
    return setInRange(options, &Options::connectTimeout, ms, 1, 120'000, "Timeout is out of range of [1, 120000]");
}

int zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(zrkapi_SessionOptions* options, int ms) {
    return setInRange(options, &Options::defaultKeepAliveInactivityTime, ms, 250, INT_MAX,
                      "KeepAliveInactivityTime must be >= 250");
}

int zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout(zrkapi_SessionOptions* options, int ms) {
    return setInRange(options, &Options::defaultKeepAliveResponseTimeout, ms, 1, INT_MAX,
                      "KeepAliveResponseTimeout must be > 0");
}

int zrkapi_SessionOptions_setServiceCheckTimeout(zrkapi_SessionOptions* options, int ms) {
    return setInRange(options, &Options::serviceCheckTimeout, ms, 1, INT_MAX, "ServiceCheckTimeout must be > 0");
}

int zrkapi_SessionOptions_setServiceDownloadTimeout(zrkapi_SessionOptions* options, int ms) {
    return setInRange(options, &Options::serviceDownloadTimeout, ms, 1, INT_MAX, "ServiceDownloadTimeout must be > 0");
}

int zrkapi_SessionOptions_setFlushPublishedEventsTimeout(zrkapi_SessionOptions* options, int ms) {
    return setInRange(options, &Options::flushPublishedEventsTimeout, ms, 0, INT_MAX,
                      "FlushPublishedEventsTimeout must be >= 0");
}

int zrkapi_SessionOptions_setKeepAliveEnabled(zrkapi_SessionOptions* options, int flag) {
    return setOption(options, &Options::keepAliveEnabled, flag != 0);
}

void zrkapi_SessionOptions_setAllowMultipleCorrelatorsPerMsg(zrkapi_SessionOptions* options, int flag) {
    setOption(options, &Options::allowMultipleCorrelatorsPerMsg, flag != 0);
}

void zrkapi_SessionOptions_setAutoRestartOnDisconnection(zrkapi_SessionOptions* options, int flag) {
    setOption(options, &Options::autoRestartOnDisconnection, flag != 0);
}

void zrkapi_SessionOptions_setRecordSubscriptionDataReceiveTimes(zrkapi_SessionOptions* options, int flag) {
    setOption(options, &Options::recordSubscriptionDataReceiveTimes, flag != 0);
}

void zrkapi_SessionOptions_setMaxPendingRequests(zrkapi_SessionOptions* options, int count) {
    setOption(options, &Options::maxPendingRequests, count);
}

void zrkapi_SessionOptions_setNumStartAttempts(zrkapi_SessionOptions* options, int count) {
    setOption(options, &Options::numStartAttempts, count < 0 ? 1 : count);
}

void zrkapi_SessionOptions_setMaxEventQueueSize(zrkapi_SessionOptions* options, size_t size) {
    setOption(options, &Options::maxEventQueueSize, size);
}

void zrkapi_SessionOptions_setTlsOptions(zrkapi_SessionOptions* options, const zrkapi_TlsOptions* tlsOptions) {
    if (checkOptions(options) || nonNull({{tlsOptions, "Null TlsOptions"}})) return;
    exported([&] { options->tlsOptions = TlsOptionsImpl(*tlsOptions); });
}

int zrkapi_SessionOptions_connectTimeout(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::connectTimeout);
}

const char* zrkapi_SessionOptions_defaultServices(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::defaultServices);
}

const char* zrkapi_SessionOptions_defaultSubscriptionService(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::defaultSubscriptionService);
}

const char* zrkapi_SessionOptions_defaultTopicPrefix(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::defaultTopicPrefix);
}

int zrkapi_SessionOptions_allowMultipleCorrelatorsPerMsg(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::allowMultipleCorrelatorsPerMsg);
}

int zrkapi_SessionOptions_clientMode(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::clientMode);
}

int zrkapi_SessionOptions_maxPendingRequests(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::maxPendingRequests);
}

int zrkapi_SessionOptions_autoRestartOnDisconnection(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::autoRestartOnDisconnection);
}

const char* zrkapi_SessionOptions_authenticationOptions(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::authenticationOptions);
}

int zrkapi_SessionOptions_numStartAttempts(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::numStartAttempts);
}

size_t zrkapi_SessionOptions_maxEventQueueSize(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::maxEventQueueSize);
}

float zrkapi_SessionOptions_slowConsumerWarningHiWaterMark(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::slowConsumerWarningHiWaterMark);
}

float zrkapi_SessionOptions_slowConsumerWarningLoWaterMark(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::slowConsumerWarningLoWaterMark);
}

int zrkapi_SessionOptions_defaultKeepAliveInactivityTime(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::defaultKeepAliveInactivityTime);
}

int zrkapi_SessionOptions_defaultKeepAliveResponseTimeout(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::defaultKeepAliveResponseTimeout);
}

int zrkapi_SessionOptions_keepAliveEnabled(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::keepAliveEnabled);
}

int zrkapi_SessionOptions_recordSubscriptionDataReceiveTimes(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::recordSubscriptionDataReceiveTimes);
}

int zrkapi_SessionOptions_serviceCheckTimeout(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::serviceCheckTimeout);
}

int zrkapi_SessionOptions_serviceDownloadTimeout(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::serviceDownloadTimeout);
}

int zrkapi_SessionOptions_flushPublishedEventsTimeout(zrkapi_SessionOptions* options) {
    return getOption(options, &Options::flushPublishedEventsTimeout);
}
