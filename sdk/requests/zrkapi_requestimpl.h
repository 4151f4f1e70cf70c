// A request while it is being filled, by one thread. It is only read while it is sent, and can be sent again.
#pragma once

#include <memory>
#include <string_view>

#include "zrkapi_correlationid.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_serviceimpl.h"

struct zrkapi_Request {};

namespace Tarnwell {

class RequestImpl : public zrkapi_Request {
public:
    RequestImpl(Ref<ServiceImpl> service, const ServiceImplOperation& operation);

    const Ref<ServiceImpl>& service() const { return d_service; }
    const ServiceImplOperation& operation() const { return d_operation; }

    const FieldImpl& root() const { return d_root; }     // what travels
    FieldImpl& elements() const { return *d_elements; }  // what is filled: the root, or the operation's selection of it

    OwnedCorrelationId preferredRoute;  // a subscription whose way the request should take; unset for none
    bool isContribution = false;

private:
    const Ref<ServiceImpl> d_service;
    const ServiceImplOperation& d_operation;
    FieldImpl d_root;
    FieldImpl* d_elements = &d_root;
};

}  // namespace Tarnwell
