// What the session objects of both kinds must do, for the tests of the rooms that have their functions.
#pragma once

#include <gmock/gmock.h>

#include "zrkapi_sessionobjects.h"

namespace Tarnwell::objects {

template <class Object>
void testSessionObject(auto create) {
    const std::unique_ptr<zrkapi_SessionOptions, Releaser<zrkapi_SessionOptions_destroy>> options(
        zrkapi_SessionOptions_create());
    zrkapi_SessionOptions_setServerPort(options.get(), 1);  // where nobody listens

    Object session(create(options.get(), nullptr, nullptr, nullptr));
    Event event = session.nextEvent(1);
    EXPECT_EQ(session.tryNextEvent(&event), 1);
    EXPECT_EQ(zrkapi_Event_eventType(event.get()), ZRKAPI_EVENTTYPE_TIMEOUT);
    EXPECT_FALSE(session.start());
    EXPECT_EQ(session.tryNextEvent(&event), 0);
    EXPECT_EQ(zrkapi_Event_eventType(event.get()), ZRKAPI_EVENTTYPE_SESSION_STATUS);

    const auto handler = [](zrkapi_Event* given, auto*, void*) { zrkapi_Event_release(given); };
    Object handled(create(options.get(), handler, nullptr, nullptr));
    EXPECT_THAT([&] { handled.nextEvent(1); }, testing::ThrowsMessage<InvalidStateException>(
                                                   "nextEvent cannot be used in conjunction with a event handler"));
    EXPECT_TRUE(handled.startAsync());
    EXPECT_EQ(handled.stopAsync(), 0);
    EXPECT_EQ(handled.stop(), 0);
}

}  // namespace Tarnwell::objects
