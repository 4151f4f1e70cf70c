// How a value is written as BER.
#pragma once

#include "qenat_type.h"

namespace Tarnwell::qutber {

struct BerEncoderOptions {
    int traceLevel = 0;  // this and the next change nothing in the octets
    int qoxVersionConformance = 10500;
    bool encodeEmptyArrays = true;  // else they are left out
    bool encodeDateAndTimeTypesAsBinary = false;
    int datetimeFractionalSecondPrecision = 3;
    bool disableUnselectedChoiceEncoding = false;  // a choice without a selection is then an error, else it is empty

    CAPITALIZED_ATTRIBUTES(BerEncoderOptions) = {
        ATTRIBUTE(traceLevel, "TraceLevel"),
        ATTRIBUTE(qoxVersionConformance, "QoxVersionConformance"),
        ATTRIBUTE(encodeEmptyArrays, "EncodeEmptyArrays"),
        ATTRIBUTE(encodeDateAndTimeTypesAsBinary, "EncodeDateAndTimeTypesAsBinary"),
        ATTRIBUTE(datetimeFractionalSecondPrecision, "DatetimeFractionalSecondPrecision"),
        ATTRIBUTE(disableUnselectedChoiceEncoding, "DisableUnselectedChoiceEncoding")};
};

}  // namespace Tarnwell::qutber
