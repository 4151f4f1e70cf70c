// What the benchmarks of providers share: their services, and a session that has registered one.
#pragma once

#include <zrkapi.h>

#include <cstdio>
#include <functional>

#include "network_metadata.h"
#include "network_providers.h"
#include "standin.h"

namespace bench {

constexpr const char *PLAIN_SERVICE = "//bench/plain", *RESOLVED_SERVICE = "//bench/resolved";
constexpr int PLAIN_CODE = 800, ECHO_CODE = 801;

inline void defineServices(Tarnwell::network::Server& server) {
    server.subject<Tarnwell::network::Metadata>().define(Tarnwell::network::readDefinition(R"(<definition>
      <service name="//bench/plain" version="1.0.0.0">
        <operation name="Echo" serviceId="801"><request>Text</request><response>Text</response></operation>
        <defaultServiceId>800</defaultServiceId>
        <resolutionService/>
      </service>
      <service name="//bench/resolved" version="1.0.0.0">
        <defaultServiceId>810</defaultServiceId>
        <resolutionService/>
        <PublisherResolutionServiceId>811</PublisherResolutionServiceId>
      </service>
      <schema><sequenceType name="Text"><element name="text" type="String"/></sequenceType></schema>
    </definition>)"));
}

inline void check(int code) {
    if (code == 0) return;
    std::fprintf(stderr, "%s\n", zrkapi_getLastErrorDescription(code));
    std::abort();
}

class ProviderSession {
public:
    using Handler = std::function<void(zrkapi_ProviderSession*, int eventType, zrkapi_Message*)>;

    ProviderSession(unsigned short port, const char* service, int parts, Handler handler)
        : d_handler(std::move(handler)) {
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        zrkapi_SessionOptions_setServerPort(options, port);
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
        check(zrkapi_SessionOptions_setKeepAliveEnabled(options, 0));
        d_session = zrkapi_ProviderSession_create(options, handle, nullptr, this);
        zrkapi_SessionOptions_destroy(options);
        check(zrkapi_ProviderSession_start(d_session));

        zrkapi_ServiceRegistrationOptions* const registration = zrkapi_ServiceRegistrationOptions_create();
        zrkapi_ServiceRegistrationOptions_setPartsToRegister(registration, parts);
        check(zrkapi_ProviderSession_registerService(d_session, service, nullptr, registration));
        zrkapi_ServiceRegistrationOptions_destroy(registration);
    }
    ~ProviderSession() { zrkapi_ProviderSession_destroy(d_session); }
    operator zrkapi_ProviderSession*() const { return d_session; }

private:
    static void handle(zrkapi_Event* event, zrkapi_ProviderSession* session, void* self) {
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
            static_cast<ProviderSession*>(self)->d_handler(session, zrkapi_Event_eventType(event), message);
        }
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

    const Handler d_handler;
    zrkapi_ProviderSession* d_session;
};

}  // namespace bench
