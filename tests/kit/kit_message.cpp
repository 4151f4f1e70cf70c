#include "kit_message.h"

#include <ostream>
#include <stdexcept>

#include "kit_correlationid.h"

namespace Tarnwell::kit {
namespace {

int appendTo(const char* data, int length, void* text) {
    static_cast<std::string*>(text)->append(data, length);
    return 0;
}

template <class Value>
Value valueOf(int (*get)(zrkapi_Element*, Value*, size_t), zrkapi_Element* element, size_t index) {
    Value value{};
    require(get(element, &value, index));
    return value;
}

}  // namespace

void require(int code) {
    if (code != 0) throw std::runtime_error(zrkapi_getLastErrorDescription(code));
}

bool Element::has(const char* name) const { return zrkapi_Element_hasElementEx(d_element, name, nullptr, 1, 0); }

Element Element::operator[](const char* name) const {
    zrkapi_Element* member = nullptr;
    require(zrkapi_Element_getElement(d_element, &member, name, nullptr));
    return member;
}

std::vector<Element> Element::items() const {
    std::vector<Element> items;
    for (size_t i = 0; i < zrkapi_Element_numValues(d_element); ++i) {
        items.push_back(valueOf(zrkapi_Element_getValueAsElement, d_element, i));
    }
    return items;
}

std::string Element::string(size_t index) const { return valueOf(zrkapi_Element_getValueAsString, d_element, index); }
int64_t Element::integer(size_t index) const { return valueOf(zrkapi_Element_getValueAsInt64, d_element, index); }
double Element::real(size_t index) const { return valueOf(zrkapi_Element_getValueAsFloat64, d_element, index); }

Strings Element::strings() const {
    Strings values;
    for (size_t i = 0; i < zrkapi_Element_numValues(d_element); ++i) values.push_back(string(i));
    return values;
}

std::string Element::text() const {
    std::string text;
    require(zrkapi_Element_print(d_element, appendTo, &text, 0, -1));
    return text;
}

const Element& Element::set(const char* name, const std::string& value) const {
    require(zrkapi_Element_setElementString(d_element, name, nullptr, value.c_str()));
    return *this;
}

const Element& Element::append(const char* name, const Strings& values) const {
    const Element array = (*this)[name];
    for (const std::string& value : values) {
        require(zrkapi_Element_setValueString(array.handle(), value.c_str(), ZRKAPI_ELEMENT_INDEX_END));
    }
    return *this;
}

Message::Message(zrkapi_Message* message, int eventType)
    : d_message(message, zrkapi_Message_release), d_eventType(eventType) {
    zrkapi_Message_addRef(message);
}

int64_t Message::id() const { return Id(zrkapi_Message_correlationId(handle(), 0)).number(); }

std::vector<int64_t> Message::ids() const {
    std::vector<int64_t> numbers;
    for (int i = 0; i < zrkapi_Message_numCorrelationIds(handle()); ++i) {
        numbers.push_back(Id(zrkapi_Message_correlationId(handle(), i)).number());
    }
    return numbers;
}

std::string Message::text() const {
    std::string text;
    require(zrkapi_Message_print(handle(), appendTo, &text, 0, -1));
    return text;
}

std::ostream& operator<<(std::ostream& stream, const Message& message) { return stream << message.text(); }

Event::Event(zrkapi_Event* event) {
    if (event) d_event.reset(event, zrkapi_Event_release);
}

Messages Event::messages() const {
    Messages messages;
    zrkapi_MessageIterator* const iterator = zrkapi_MessageIterator_create(handle());
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(iterator, &message) == 0;) {
        messages.emplace_back(message, type());
    }
    zrkapi_MessageIterator_destroy(iterator);
    return messages;
}

}  // namespace Tarnwell::kit
