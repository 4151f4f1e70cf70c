// What the application hears of its authorization requests. Called with no lock held.
#pragma once

#include "zrkapi_authorizations.h"

namespace Tarnwell {

class AuthorizationEvents {
public:
    // Older programs know the success of VC only as a final response.
    AuthorizationEvents(const SessionContext& context, bool responseCompatibility, const qutl::CategoryHolder& category)
        : d_context(context), d_responseCompatibility(responseCompatibility), d_category(category) {}

    void tellSuccess(const UserRequest& request, const AuthorizationSource& source, const qenbb::Blob& answer) const;
    void tellFailure(const Authorizations::Withdrawal& withdrawal) const;
    void tellUpdate(const Authorizations::Audience& audience, const AuthorizationUpdate& update) const;
    void tellDamagedUpdate(const char* description) const;

    // The secure log has what each connection has answered for the application, which hears only one of them.
    static void logAnswer(const AuthorizationSource& source, const AuthorizationAnswer& answer);

private:
    Ref<EventImpl> createFailure(const Authorizations::Withdrawal& withdrawal, const OwnedCorrelationId& id) const;
    Ref<EventImpl> createRequestFailure(int code, const std::string& description, const OwnedCorrelationId& id) const;
    std::shared_ptr<FieldImpl> decodeEvent(const ServiceImpl& service, const AuthorizationUpdate& update) const;
    void publish(const UserRequest& request, const ServiceImpl& service, Ref<EventImpl> event) const;

    const SessionContext& d_context;
    const bool d_responseCompatibility;
    const qutl::CategoryHolder& d_category;
};

}  // namespace Tarnwell
