// The exported function that asks the network for the options of leased lines.
#include "zrkapi_export.h"

using namespace Tarnwell;

int zrkapi_WyvUtil_getOptionsForLeasedLines(zrkapi_SessionOptions* sessionOptions, const zrkapi_TlsOptions* tlsOptions,
                                            int remote) {
    if (int rc = nonNull({{sessionOptions, "Null SessionOptions"}, {tlsOptions, "Null TlsOptions"}})) return rc;
    if (remote != 8194 && remote != 8196) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid remote (%d)", remote);
    return notBuilt("zrkapi_WyvUtil_getOptionsForLeasedLines");
}
