#include "zrkapi_eventimpl.h"

#include "zrkapi_export.h"

using namespace Tarnwell;

int zrkapi_Event_eventType(zrkapi_Event* event) {
    if (nonNull({{event, "Null Event"}})) return 0;
    return static_cast<EventImpl*>(event)->eventType();
}

int zrkapi_Event_addRef(zrkapi_Event* event) {
    if (int rc = nonNull({{event, "Null Event"}})) return rc;
    event->addRef();
    return 0;
}

int zrkapi_Event_release(zrkapi_Event* event) {
    if (event) event->release();
    return 0;
}

zrkapi_MessageIterator* zrkapi_MessageIterator_create(zrkapi_Event* event) {
    if (nonNull({{event, "Null Event"}})) return nullptr;
    return exported([&] { return static_cast<EventImpl*>(event)->createMessageIterator().detach(); });
}

void zrkapi_MessageIterator_destroy(zrkapi_MessageIterator* iterator) {
    if (iterator) iterator->release();
}

int zrkapi_MessageIterator_next(zrkapi_MessageIterator* iterator, zrkapi_Message** message) {
    if (int rc = nonNull({{iterator, "Null MessageIterator"}, {message, "Null MessagePointer"}})) return rc;
    return exported([&] {
        *message = static_cast<MessageIteratorImpl*>(iterator)->next();
        return *message ? 0 : -1;
    });
}
