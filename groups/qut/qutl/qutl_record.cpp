/*
 * Fills, measures, prints and empties the record of a log statement, and turns user fields into
 * text. stamp() sets when and where it was published, datetime() converts that moment for print(),
 * and clear() readies the object for reuse. User fields go through toText(), which print() for a
 * single value shares.
 */
#include "qutl_record.h"

#include <pthread.h>

#include "qenb_print.h"
#include "qens_processutil.h"
#include "qent_epochutil.h"
#include "qent_timesource.h"
#include "qorim_printer.h"
#include "qutl_text.h"

namespace Tarnwell::qutl {

std::string toText(const UserFieldValue& value) {
    std::string text;
    appendPrinted(&text, [&](std::ostream& stream) {
        std::visit(
            [&]<class T>(const T& held) {
                // An unset value gives empty text. The -1 keeps the others on one line.
                if constexpr (!std::same_as<T, std::monostate>) qenb::PrintMethods::print(stream, held, 0, -1);
            },
            value);
    });
    return text;
}

std::ostream& print(std::ostream& stream, const UserFieldValue& value, int level, int spacesPerLevel) {
    if (!stream) return stream;
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start(true);
    stream << toText(value);
    printer.end(true);
    return stream;
}

void Record::stamp(int recordSeverity) {
    const qors::TimeInterval now = qent::CurrentTimeSource::now();
    // The division cuts off, so 1999 nanoseconds count as 1 microsecond.
    timestamp =
        decltype(timestamp)(std::chrono::seconds(now.seconds()) + std::chrono::microseconds(now.nanoseconds() / 1000));
    processId = qens::ProcessUtil::getProcessId();
    threadId = uint64_t(pthread_self());
    severity = recordSeverity;
}

qent::Datetime Record::datetime() const {
    return qent::Datetime(qent::EpochUtil::epoch()).addMicroseconds(timestamp.time_since_epoch().count());
}

size_t Record::memorySize() const {
    // Capacity rather than length, as that is the memory held: a vector with room for 4 fields
    // counts 4, even if it has one.
    return sizeof *this + fileName.capacity() + category.capacity() + message.capacity() +
           userFields.capacity() * sizeof(UserFieldValue);
}

std::ostream& Record::print(std::ostream& stream, int level, int spacesPerLevel) const {
    char time[32];
    datetime().printToBuffer(time, sizeof time, 3);
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    // Made into strings first, so that one loop can print fields of different types.
    for (const std::string& field : {std::string(time), std::to_string(processId), std::to_string(threadId), fileName,
                                     std::to_string(lineNumber), category, std::to_string(severity), message}) {
        printer.printIndentation();
        stream << field << (spacesPerLevel >= 0 ? "\n" : "");
    }
    printer.end();
    return stream;
}

void Record::clear() {
    constexpr size_t USUAL_LENGTH = 256;
    userFields.clear();
    message.clear();
    // One very long message would otherwise hold its memory through later uses. It is emptied
    // before, since shrinking keeps what the content needs. Fields not named here keep their old
    // values until they are overwritten.
    if (message.capacity() > USUAL_LENGTH) message.shrink_to_fit();
}

}  // namespace Tarnwell::qutl
