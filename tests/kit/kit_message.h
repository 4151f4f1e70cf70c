// Events, messages and elements, for tests to read. Where the library refuses something, such as an element that isn't
// there, an exception with its reason ends the test.
#pragma once

#include <zrkapi.h>

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Tarnwell::kit {

using Strings = std::vector<std::string>;

// Throws unless the code is 0.
void require(int code);

// Belongs to its message or request.
class Element {
public:
    Element(zrkapi_Element* element) : d_element(element) {}
    zrkapi_Element* handle() const { return d_element; }

    bool has(const char* name) const;  // and it isn't null
    Element operator[](const char* name) const;
    std::vector<Element> items() const;  // of an array of sequences or choices

    std::string string(size_t index = 0) const;  // any simple value has one
    Strings strings() const;                     // of all values
    int64_t integer(size_t index = 0) const;
    double real(size_t index = 0) const;

    std::string text() const;  // printed on one line

    // Of requests. The library converts the text to the element's type.
    const Element& set(const char* name, const std::string& value) const;
    const Element& append(const char* name, const Strings& values) const;

private:
    zrkapi_Element* d_element;
};

// Holds a reference. It compares with the name of its type, so a test can say
//
//     EXPECT_THAT(session.next(2), ElementsAre("SessionConnectionUp", "SessionStarted"));
class Message {
public:
    Message(zrkapi_Message* message, int eventType);
    zrkapi_Message* handle() const { return d_message.get(); }

    int eventType() const { return d_eventType; }
    std::string type() const { return zrkapi_Message_typeString(handle()); }
    int64_t id() const;  // the number of its first correlation id
    std::vector<int64_t> ids() const;

    Element elements() const { return zrkapi_Message_elements(handle()); }
    Element operator[](const char* name) const { return elements()[name]; }
    std::string text() const;  // printed on one line

    bool operator==(std::string_view type) const { return this->type() == type; }
    friend std::ostream& operator<<(std::ostream& stream, const Message& message);

private:
    std::shared_ptr<zrkapi_Message> d_message;
    int d_eventType;
};

using Messages = std::vector<Message>;

// Takes over a reference; or is none.
class Event {
public:
    explicit Event(zrkapi_Event* event = nullptr);
    zrkapi_Event* handle() const { return d_event.get(); }
    explicit operator bool() const { return d_event != nullptr; }

    int type() const { return zrkapi_Event_eventType(handle()); }
    Messages messages() const;

private:
    std::shared_ptr<zrkapi_Event> d_event;
};

}  // namespace Tarnwell::kit
