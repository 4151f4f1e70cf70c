#include "qavmt_channelpoolconfiguration.h"

#include <array>
#include <ostream>
#include <tuple>

#include "qenb_print.h"
#include "qenb_stringutil.h"
#include "qorim_printer.h"

namespace Tarnwell::qavmt {
namespace {

constexpr const char* POLICY_NAMES[] = {"GREEDY", "ROUND_ROBIN"};

using Configuration = ChannelPoolConfiguration;

template <class T>
struct Attribute {
    const char* printedName;
    Configuration::AttributeInfo info;
    T Configuration::*value;
};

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

constexpr Configuration::AttributeInfo ALIASES[] = {{11, "WriteCacheLowWat"}, {12, "WriteCacheHiWat"}};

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
void printInline(std::ostream& stream, const qorim::Printer& printer, const char* name, const T& value) {
    printer.printIndentation();
    stream << name << " = " << value;
    if (printer.spacesPerLevel() >= 0) stream << '\n';
}

}  // namespace

const char* ReadDataPolicy::toString(int value) {
    return value == GREEDY || value == ROUND_ROBIN ? POLICY_NAMES[value] : "(* UNKNOWN *)";
}

int ReadDataPolicy::fromString(Enum* result, std::string_view text) {
    for (const Enum value : {GREEDY, ROUND_ROBIN}) {
        if (text == POLICY_NAMES[value]) return fromInt(result, value);
    }
    return -1;
}

int ReadDataPolicy::fromInt(Enum* result, int number) {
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
        if constexpr (std::is_enum_v<std::decay_t<decltype(value)>>) {
            printInline(stream, printer, attribute.printedName, ReadDataPolicy::toString(value));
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
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    if (const auto* endpoint = std::get_if<qavso::Endpoint>(&serverEndpoint)) {
        printInline(stream, printer, "serverEndpoint", *endpoint);
    } else if (const auto* address = std::get_if<qavso::IPv4Address>(&serverEndpoint)) {
        printInline(stream, printer, "serverEndpoint", *address);
    } else {
        printer.printIndentation();
        stream << "serverEndpoint = ";
    }
    printer.printAttribute("numAttempts", numAttempts);
    printer.printAttribute("timeout", timeout);
    printer.printAttribute("enableRead", enableRead);
    printer.printAttribute("allowHalfOpenConnections", allowHalfOpenConnections);
    printer.printAttribute("alwaysEnqueue", alwaysEnqueue);
    printer.printAttribute("resolutionMode", resolutionMode);
    printer.printAttribute("socketOptions", socketOptions);
    printer.printAttribute("localAddress", localAddress);
    if (socketPtr) printer.printAttribute("socketPtr", static_cast<const void*>(socketPtr));
    printer.end();
    return stream;
}

std::ostream& ListenOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("serverAddress", serverAddress);
    printer.printAttribute("backlog", backlog);
    printer.printAttribute("timeout", timeout);
    printer.printAttribute("enableRead", enableRead);
    printer.printAttribute("allowHalfOpenConnections", allowHalfOpenConnections);
    printer.printAttribute("alwaysEnqueue", alwaysEnqueue);
    printer.printAttribute("socketOptions", socketOptions);
    printer.end();
    return stream;
}

}  // namespace Tarnwell::qavmt
