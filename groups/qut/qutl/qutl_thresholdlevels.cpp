#include "qutl_thresholdlevels.h"

#include "qorim_printer.h"

namespace Tarnwell::qutl {

int ThresholdLevels::setLevels(int recordLevel, int passLevel, int triggerLevel, int triggerAllLevel) {
    for (const int level : {recordLevel, passLevel, triggerLevel, triggerAllLevel}) {
        if (level < 0 || level > UINT8_MAX) return -1;
    }
    *this = {uint8_t(recordLevel), uint8_t(passLevel), uint8_t(triggerLevel), uint8_t(triggerAllLevel)};
    return 0;
}

std::ostream& ThresholdLevels::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    for (const int value : {record, pass, trigger, triggerAll}) printer.printAttribute("", value);
    printer.end();
    return stream;
}

}  // namespace Tarnwell::qutl
