// The topics that a provider wants to resolve or create, and what became of each: behind both the resolution lists and
// the topic lists of the C interface. Any thread may use a list. Entries stay where they are for as long as it lives,
// so that positions and the texts that it lends stay valid.
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <unordered_map>

#include "qormt_mutex.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_messageimpl.h"

namespace Tarnwell {

class TopicListImpl : public zrkapi_TopicList {
public:
    struct Entry {
        std::string topic;
        OwnedCorrelationId id;
        std::optional<TopicReference> source;  // of the message that the topic was taken from
        int status = 0;                        // 0 until there is a result, 1 for success
        Ref<zrkapi_Message> message{};

        const char* topicText() const { return topic.c_str(); }
        zrkapi_Message* messageHandle() const { return message.get(); }
    };

    // Fails when another entry has the id, and while the list is locked.
    [[nodiscard]] int add(std::string topic, const zrkapi_CorrelationId& id, std::optional<TopicReference> source = {});
    // Attributes are checked and accepted, but no network resolves them yet.
    [[nodiscard]] int addAttribute(const std::string& name);

    size_t size() const;

    [[nodiscard]] int find(const zrkapi_CorrelationId& id, size_t* position) const;

    // Calls read(const Entry&), which must be short. False when there is no such entry.
    template <class Read>
    bool read(size_t position, Read read) const {
        qormt::LockGuard guard(d_mutex);
        if (position >= d_entries.size()) return false;
        read(d_entries[position]);
        return true;
    }

    // For the session that works on the list: until it has all results, the application can't add topics.
    bool setLockedForUpdate(bool isLocked);  // whether it was
    void setResult(size_t position, int status, Ref<zrkapi_Message> message);

private:
    int checkNotLocked() const REQUIRES(d_mutex);

    mutable qormt::Mutex d_mutex;
    std::deque<Entry> d_entries GUARDED_BY(d_mutex);
    std::unordered_map<CorrelationKey, size_t, CorrelationKey::Hash> d_positions GUARDED_BY(d_mutex);
    bool d_isLockedForUpdate GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell
