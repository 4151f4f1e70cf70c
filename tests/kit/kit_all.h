// Everything that a test of the finished library begins with.
#pragma once

#include <gmock/gmock.h>
#include <zrkapi.h>

#include "kit_correlationid.h"
#include "kit_leftovers.h"
#include "kit_message.h"
#include "kit_options.h"
#include "kit_program.h"
#include "kit_publishing.h"
#include "kit_request.h"
#include "kit_securelog.h"
#include "kit_session.h"
#include "network_server.h"

namespace Tarnwell::kit {

using network::Behaviour;
using network::Filter;
using network::MessageType;
using network::Packet;
using network::Server;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Whether a call of the library returned 0; if not, the failure says why.
#define EXPECT_OK(call) EXPECT_TRUE(::Tarnwell::kit::succeeds(call))
#define ASSERT_OK(call) ASSERT_TRUE(::Tarnwell::kit::succeeds(call))

inline testing::AssertionResult succeeds(int code) {
    if (code == 0) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "code " << code << ": " << zrkapi_getLastErrorDescription(code);
}

// The reason that a status message gives, as "source | category | errorCode | description".
inline std::string reasonOf(const Message& message) {
    std::string text;
    for (const char* name : {"source", "category", "errorCode", "description"}) {
        text += (text.empty() ? "" : " | ") + (message["reason"].has(name) ? message["reason"][name].string() : "-");
    }
    return text;
}

// Ends all connections, and refuses the first that each of so many programs then makes: they have to go on trying.
inline void restart(Server* server, int numPrograms) {
    const int last = server->peers().back().number();
    for (int i = 1; i <= numPrograms; ++i) server->behave({Behaviour::GONE}, last + i);
    server->restart(server->settings().instanceId);
}

// For tests that hold however a program takes its events, and in clear as over TLS:
//
//     class Requests : public testing::TestWithParam<Style> { ... };
//     INSTANTIATE_TEST_SUITE_P(, Requests, allStyles(), testing::PrintToStringParamName());
struct Style {
    Mode mode;
    Road road;

    friend std::ostream& operator<<(std::ostream& stream, const Style& style) {
        return stream << (style.mode == PULLED ? "Pulled" : "Handled") << (style.road == TLS ? "OverTls" : "");
    }
};

inline auto allStyles() {
    return testing::Values(Style{PULLED, CONNECTOR}, Style{HANDLED, CONNECTOR}, Style{PULLED, TLS},
                           Style{HANDLED, TLS});
}

}  // namespace Tarnwell::kit
