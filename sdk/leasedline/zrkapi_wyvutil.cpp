// The exported function that asks the network for the options of leased lines.
#include "qors_systemtime.h"
#include "zrkapi_export.h"
#include "zrkapi_wyvutilimpl.h"

using namespace Tarnwell;

int zrkapi_WyvUtil_getOptionsForLeasedLines(zrkapi_SessionOptions* sessionOptions, const zrkapi_TlsOptions* tlsOptions,
                                            int remote) {
    if (int rc = nonNull({{sessionOptions, "Null SessionOptions"}, {tlsOptions, "Null TlsOptions"}})) return rc;
    if (remote != 8194 && remote != 8196) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Invalid remote (%d)", remote);
    return exported([&] {
        WyvUtilImpl::Source source{{}, remote == 8194 ? "wyvrivloclient" : "wyvplatformclient"};
        for (const char* host : {ZRKAPI_CONFIGURATION_SERVERS})
            source.servers.push_back({host, static_cast<unsigned short>(remote)});
        WyvUtilImpl::rotate(&source.servers, qors::SystemTime::nowRealtimeClock().nanoseconds());
        return WyvUtilImpl::getOptionsForLeasedLines(sessionOptions, *tlsOptions, source);
    });
}
