// The counted handles of the public header as C++ types. An implementation derives from its handle, so that the
// compiler checks every conversion: the object converts to its handle by itself, and
//
//     static_cast<EventImpl*>(event)
//
// leads from the handle that an application passes to the object behind it.
#pragma once

#include <zrkapi.h>

#include "zrkapi_counted.h"

struct zrkapi_AbstractSession : Tarnwell::Counted {};
struct zrkapi_Session : zrkapi_AbstractSession {};
struct zrkapi_ProviderSession : Tarnwell::Counted {};
struct zrkapi_Event : Tarnwell::Counted {};
struct zrkapi_EventDispatcher : Tarnwell::Counted {};
struct zrkapi_EventFormatter : Tarnwell::Counted {};
struct zrkapi_EventQueue : Tarnwell::Counted {};
struct zrkapi_Identity : Tarnwell::Counted {};
struct zrkapi_Message : Tarnwell::Counted {};
struct zrkapi_MessageIterator : Tarnwell::Counted {};
struct zrkapi_RequestTemplate : Tarnwell::Counted {};
struct zrkapi_ResolutionList : Tarnwell::Counted {};
struct zrkapi_Service : Tarnwell::Counted {};
struct zrkapi_SubscriptionItr : Tarnwell::Counted {};
struct zrkapi_Topic : Tarnwell::Counted {};
struct zrkapi_TopicList : zrkapi_ResolutionList {};  // one implementation serves both
