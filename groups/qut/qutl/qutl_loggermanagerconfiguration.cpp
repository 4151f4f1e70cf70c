/*
 * Writes the settings of a logger manager as text and compares two sets of them. Both print
 * methods go through printLine(), and the configuration nests its defaults one level deeper.
 * Functions can't be shown or compared by content, so only their presence counts in either case.
 */
#include "qutl_loggermanagerconfiguration.h"

#include "qorim_printer.h"

namespace Tarnwell::qutl {

namespace {

// A negative spacesPerLevel asks for output on a single line, so the line break is left out.
template <class Value>
void printLine(std::ostream& stream, const qorim::Printer& printer, const char* label, const Value& value) {
    printer.printIndentation();
    stream << label << value << (printer.spacesPerLevel() >= 0 ? "\n" : "");
}

}  // namespace

std::ostream& LoggerManagerDefaults::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printLine(stream, printer, "recordBufferSize : ", d_recordBufferSize);
    printLine(stream, printer, "loggerBufferSize : ", d_loggerBufferSize);
    // The levels are uint8_t, which a stream would write as characters: 65 would come out as A.
    printLine(stream, printer, "recordLevel      : ", int{d_levels.record});
    printLine(stream, printer, "passLevel        : ", int{d_levels.pass});
    printLine(stream, printer, "triggerLevel     : ", int{d_levels.trigger});
    printLine(stream, printer, "triggerAllLevel  : ", int{d_levels.triggerAll});
    printer.end();
    return stream;
}

std::ostream& LoggerManagerConfiguration::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const auto presence = [](const auto& function) { return function ? "not null" : "null"; };
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printLine(stream, printer, "Defaults:", "");
    // Passing spacesPerLevel on keeps the nested part on the same single line when it is negative.
    defaults.print(stream, printer.level() + 1, spacesPerLevel);
    printLine(stream, printer, "User Fields Populator functor is ", presence(userFieldsPopulator));
    printLine(stream, printer, "Category Name Filter functor is ", presence(categoryNameFilter));
    printLine(stream, printer, "Default Threshold Callback functor is ", presence(defaultThresholdCallback));
    printLine(stream, printer, "Logging order is ", logOrder == LIFO ? "LIFO" : "FIFO");
    printLine(stream, printer, "Trigger markers are ",
              triggerMarkers == BEGIN_END_MARKERS ? "BEGIN_END_MARKERS" : "NO_MARKERS");
    printer.end();
    return stream;
}

// The negation turns a function into whether it is empty. Two different name filters therefore
// count as equal, but a filter and none do not. A new member has to be added here by hand, unlike
// in the defaults, whose comparison is generated.
bool LoggerManagerConfiguration::operator==(const LoggerManagerConfiguration& other) const {
    return defaults == other.defaults && logOrder == other.logOrder && triggerMarkers == other.triggerMarkers &&
           !userFieldsPopulator == !other.userFieldsPopulator && !categoryNameFilter == !other.categoryNameFilter &&
           !defaultThresholdCallback == !other.defaultThresholdCallback;
}

}  // namespace Tarnwell::qutl
