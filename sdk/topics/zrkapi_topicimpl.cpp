#include "zrkapi_topicimpl.h"

#include <algorithm>
#include <functional>

#include "zrkapi_topicstringutil.h"

namespace Tarnwell {

bool TopicImpl::isControlTopic() const { return TopicStringUtil::isControlTopicList(key); }

std::string TopicImpl::topicString() const {
    qormt::LockGuard guard(d_mutex);
    return d_topicString;
}

std::string TopicImpl::resolvedString() const {
    qormt::LockGuard guard(d_mutex);
    return d_resolvedString.value_or(d_topicString);
}

std::string TopicImpl::stringWithOptions() const {
    qormt::LockGuard guard(d_mutex);
    return d_stringWithOptions ? *d_stringWithOptions : d_resolvedString.value_or(d_topicString);
}

void TopicImpl::setResolution(std::string topicString, std::string resolvedString) {
    qormt::LockGuard guard(d_mutex);
    d_topicString = std::move(topicString);
    d_resolvedString = std::move(resolvedString);
}

void TopicImpl::setStringWithOptions(std::string text) {
    qormt::LockGuard guard(d_mutex);
    d_stringWithOptions = std::move(text);
}

TopicImpl::State TopicImpl::addCreation() {
    qormt::LockGuard guard(d_mutex);
    return {d_numCreations++, d_subscriptionState};
}

TopicImpl::State TopicImpl::removeCreation() {
    qormt::LockGuard guard(d_mutex);
    return {isCreated() ? d_numCreations-- : 0, d_subscriptionState};
}

TopicImpl::State TopicImpl::setSubscriptionState(SubscriptionState state) {
    qormt::LockGuard guard(d_mutex);
    return {d_numCreations, d_subscriptionState.exchange(state)};
}

TopicImpl::SequenceMode TopicImpl::decideSequenceMode(SequenceMode mode) {
    SequenceMode before = d_sequenceMode;
    if (before == UNDECIDED) d_sequenceMode.compare_exchange_strong(before, mode);
    return before;
}

int TopicImpl::recapSequenceNumber() { return sequenceNumber() == 0 ? nextSequenceNumber() : sequenceNumber(); }

void TopicImpl::raiseSequenceNumber(int number) { setSequenceNumber(std::max(number, sequenceNumber())); }

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Topic* zrkapi_Topic_create(zrkapi_Topic* from) {
    if (from) from->addRef();
    return from;
}

void zrkapi_Topic_destroy(zrkapi_Topic* topic) {
    if (topic) topic->release();
}

int zrkapi_Topic_compare(zrkapi_Topic* lhs, zrkapi_Topic* rhs) {
    const std::less<> isBefore;  // unlike "<" it orders all addresses
    return isBefore(rhs, lhs) - isBefore(lhs, rhs);
}

zrkapi_Service* zrkapi_Topic_service(zrkapi_Topic* topic) {
    return topic ? static_cast<TopicImpl*>(topic)->service.get() : nullptr;
}

int zrkapi_Topic_isActive(zrkapi_Topic* topic) { return topic && static_cast<TopicImpl*>(topic)->isActive(); }
