/*
 * Prints the settings of a channel pool and its connections, and looks up settings by number or
 * name. ATTRIBUTES ties each pool setting to its number, its names and its member; print() and
 * both forms of lookupAttributeInfo() walk that one table, so a setting added there shows up in
 * all of them. The connect and listen options have no such table: printFields() hands their fields
 * one by one to a callback, and printOptions() decides whether names go along.
 */
#include "qavmt_channelpoolconfiguration.h"

#include <array>
#include <ostream>
#include <tuple>

#include "qenb_print.h"
#include "qenb_stringutil.h"
#include "qorim_printer.h"

namespace Tarnwell::qavmt {
namespace {

// Indexed by the enumerator's value, so the order must follow ReadDataPolicy::Enum. A further
// policy also has to be added to the checks in toString(), fromString() and fromInt(), which name
// both values explicitly.
constexpr const char* POLICY_NAMES[] = {"GREEDY", "ROUND_ROBIN"};

using Configuration = ChannelPoolConfiguration;

// T is the type of the member, so entries for int and for std::string have different types, which
// is why the table is a tuple and is walked with std::apply() instead of a loop.
template <class T>
struct Attribute {
    const char* printedName;
    Configuration::AttributeInfo info;
    T Configuration::*value;
};

// The order is that of the printed output, not of the ids: writeQueueLowWater has id 11 but prints
// third. The ids run from 1 to 17 without gaps or repeats. The two names of an entry may differ in
// more than case, as minOutgoingMessageSize and MinMessageSizeOut do; print() uses the first, the
// lookup the second.
constexpr std::tuple ATTRIBUTES{
    Attribute<int>{"maxConnections", {1, "MaxConnections"}, &Configuration::maxConnections},
    Attribute<int>{"maxThreads", {2, "MaxThreads"}, &Configuration::maxThreads},
    Attribute<int>{"writeQueueLowWater", {11, "WriteQueueLowWater"}, &Configuration::writeQueueLowWater},
    Attribute<int>{"writeQueueHighWater", {12, "WriteQueueHighWater"}, &Configuration::writeQueueHighWater},
    Attribute<double>{"readTimeout", {3, "ReadTimeout"}, &Configuration::readTimeout},
    Attribute<double>{"metricsInterval", {4, "MetricsInterval"}, &Configuration::metricsInterval},
    Attribute<int>{"minOutgoingMessageSize", {5, "MinMessageSizeOut"}, &Configuration::minOutgoingMessageSize},
    Attribute<int>{"typOutgoingMessageSize", {6, "TypMessageSizeOut"}, &Configuration::typOutgoingMessageSize},
    Attribute<int>{"maxOutgoingMessageSize", {7, "MaxMessageSizeOut"}, &Configuration::maxOutgoingMessageSize},
    Attribute<int>{"minIncomingMessageSize", {8, "MinMessageSizeIn"}, &Configuration::minIncomingMessageSize},
    Attribute<int>{"typIncomingMessageSize", {9, "TypMessageSizeIn"}, &Configuration::typIncomingMessageSize},
    Attribute<int>{"maxIncomingMessageSize", {10, "MaxMessageSizeIn"}, &Configuration::maxIncomingMessageSize},
    Attribute<int>{"threadStackSize", {13, "ThreadStackSize"}, &Configuration::threadStackSize},
    Attribute<std::string>{"threadName", {16, "ThreadName"}, &Configuration::threadName},
    Attribute<bool>{"addManagerIndexToThreadName",
                    {17, "AddManagerIndexToThreadName"},
                    &Configuration::addManagerIndexToThreadName},
    Attribute<bool>{"collectTimeMetrics", {14, "CollectTimeMetrics"}, &Configuration::collectTimeMetrics},
    Attribute<ReadDataPolicy::Enum>{"readDataPolicy", {15, "ReadDataPolicy"}, &Configuration::readDataPolicy},
};

// Further names for ids that ATTRIBUTES already has. A lookup goes on by id, so "WriteCacheHiWat"
// yields 12 with the name "WriteQueueHighWater", not the alias.
constexpr Configuration::AttributeInfo ALIASES[] = {{11, "WriteCacheLowWat"}, {12, "WriteCacheHiWat"}};

// Visits the whole tuple without stopping at a match, so the last match would win if two entries
// fitted; unique ids and names keep the result unambiguous. Without a match the optional stays
// empty.
template <class Predicate>
std::optional<Configuration::AttributeInfo> findAttribute(const Predicate& isWanted) {
    std::optional<Configuration::AttributeInfo> found;
    const auto check = [&](const auto& attribute) {
        if (isWanted(attribute.info)) found = attribute.info;
    };
    std::apply([&](const auto&... attributes) { (check(attributes), ...); }, ATTRIBUTES);
    return found;
}

// Values that print on one line wherever they stand.
template <class T>
struct Inline {
    std::ostream& print(std::ostream& stream, int, int spacesPerLevel) const {
        // The level is ignored because the value follows its name on the same line. With 4 spaces
        // per level "GREEDY" ends its line; with -1 no line break is added.
        return stream << value << (spacesPerLevel >= 0 ? "\n" : "");
    }
    T value;
};

// Stands for an endpoint that isn't set: the name is still printed, with no value after it.
struct Nothing {
    std::ostream& print(std::ostream& stream, int, int) const { return stream; }
};

// Calls print(name, value) for each field in output order. The overload for the type of the
// options is chosen in printOptions(), so another kind of options needs just another overload.
template <class Print>
void printFields(const ConnectOptions& options, const Print& print) {
    // Whichever alternative the variant holds, one field named serverEndpoint is printed, so the
    // later fields keep their positions when names are left out.
    if (const auto* endpoint = std::get_if<qavso::Endpoint>(&options.serverEndpoint)) {
        print("serverEndpoint", Inline<qavso::Endpoint>{*endpoint});
    } else if (const auto* address = std::get_if<qavso::IPv4Address>(&options.serverEndpoint)) {
        print("serverEndpoint", *address);
    } else {
        print("serverEndpoint", Nothing());
    }
    print("numAttempts", options.numAttempts);
    print("timeout", options.timeout);
    print("enableRead", options.enableRead);
    print("allowHalfOpenConnections", options.allowHalfOpenConnections);
    print("alwaysEnqueue", options.alwaysEnqueue);
    print("resolutionMode", options.resolutionMode);
    print("socketOptions", options.socketOptions);
    print("localAddress", options.localAddress);
    // Comes last and only when set, so that the output for options without a socket doesn't
    // mention it. The cast makes it print as a plain address.
    if (options.socketPtr) print("socketPtr", static_cast<const void*>(options.socketPtr));
}

template <class Print>
void printFields(const ListenOptions& options, const Print& print) {
    print("serverAddress", options.serverAddress);
    print("backlog", options.backlog);
    print("timeout", options.timeout);
    print("enableRead", options.enableRead);
    print("allowHalfOpenConnections", options.allowHalfOpenConnections);
    print("alwaysEnqueue", options.alwaysEnqueue);
    print("socketOptions", options.socketOptions);
}

template <class Options>
std::ostream& printOptions(std::ostream& stream, const Options& options, int level, int spacesPerLevel, bool hasNames) {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printFields(options,
                [&](const char* name, const auto& value) { printer.printAttribute(hasNames ? name : "", value); });
    printer.end();
    return stream;
}

}  // namespace

// Takes an int so that numbers outside the enumeration can be named as well: 7 gives the text for
// unknown values instead of an index past the end of POLICY_NAMES.
const char* ReadDataPolicy::toString(int value) {
    return value == GREEDY || value == ROUND_ROBIN ? POLICY_NAMES[value] : "(* UNKNOWN *)";
}

// The match is exact, including case: "greedy" gives -1 and leaves *result as it was.
int ReadDataPolicy::fromString(Enum* result, std::string_view text) {
    for (const Enum value : {GREEDY, ROUND_ROBIN}) {
        if (text == POLICY_NAMES[value]) return fromInt(result, value);
    }
    return -1;
}

int ReadDataPolicy::fromInt(Enum* result, int number) {
    // Checked before the cast, so *result is written only for 0 and 1.
    if (number != GREEDY && number != ROUND_ROBIN) return -1;
    *result = static_cast<Enum>(number);
    return 0;
}

std::ostream& ReadDataPolicy::print(std::ostream& stream, int value, int level, int spacesPerLevel) {
    return qenb::PrintMethods::print(stream, toString(value), level, spacesPerLevel);
}

std::optional<Configuration::AttributeInfo> ChannelPoolConfiguration::lookupAttributeInfo(int id) {
    return findAttribute([=](const AttributeInfo& info) { return info.id == id; });
}

std::optional<Configuration::AttributeInfo> ChannelPoolConfiguration::lookupAttributeInfo(std::string_view name) {
    // Aliases are tried first; a name that isn't among them is compared with the names in
    // ATTRIBUTES, again without regard to case.
    for (const AttributeInfo& alias : ALIASES) {
        if (qenb::StringUtil::areEqualCaseless(name, alias.name)) return lookupAttributeInfo(alias.id);
    }
    return findAttribute(
        [=](const AttributeInfo& info) { return qenb::StringUtil::areEqualCaseless(name, info.name); });
}

std::ostream& ChannelPoolConfiguration::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    const auto printAttribute = [&](const auto& attribute) {
        const auto& value = this->*attribute.value;
        // Chosen for each attribute at compile time. The branch names the value through
        // ReadDataPolicy, the one enumeration in the table; a second enumeration would need a
        // branch of its own.
        if constexpr (std::is_enum_v<std::decay_t<decltype(value)>>) {
            printer.printAttribute(attribute.printedName, Inline<const char*>{ReadDataPolicy::toString(value)});
        } else {
            printer.printAttribute(attribute.printedName, value);
        }
    };
    printer.start();
    std::apply([&](const auto&... attributes) { (printAttribute(attributes), ...); }, ATTRIBUTES);
    printer.end();
    return stream;
}

std::ostream& ConnectOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    return printOptions(stream, *this, level, spacesPerLevel, true);
}

std::optional<ListenOptions> ListenOptions::make(const qavso::IPv4Address& address, int backlog, bool reuseAddress,
                                                 const qavso::SocketOptions* socketOptions) {
    ListenOptions options;
    options.serverAddress = address;
    options.backlog = backlog;
    if (socketOptions) options.socketOptions = *socketOptions;
    // Socket options that hold false while the caller asks for true, or the reverse, are a
    // conflict and yield nothing. Past this check the caller's choice is stored.
    if (options.socketOptions.reuseAddress == !reuseAddress) return std::nullopt;
    options.socketOptions.reuseAddress = reuseAddress;
    return options;
}

std::ostream& ListenOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    return printOptions(stream, *this, level, spacesPerLevel, true);
}

std::ostream& operator<<(std::ostream& stream, const ConnectOptions& options) {
    return printOptions(stream, options, 0, -1, false);
}

std::ostream& operator<<(std::ostream& stream, const ListenOptions& options) {
    return printOptions(stream, options, 0, -1, false);
}

}  // namespace Tarnwell::qavmt
