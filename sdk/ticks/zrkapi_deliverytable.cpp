/*
 * Keeps the records of each stream in a hash table with open addressing, whose slots hold counted
 * lists. A reader takes a share of a list under the mutex and reads it after unlocking. So a
 * writer changes a list in place only if the table alone holds it, and otherwise puts a changed
 * copy there. Whatever may end a record goes to a variable declared before the guard, and so is
 * destroyed after unlocking.
 */
#include "zrkapi_deliverytable.h"

#include <algorithm>

#include "qormt_spinninglockguard.h"

namespace Tarnwell {

Ref<TickDeliveryList> TickDeliveryList::create(const ConnectionContext& connection,
                                               std::span<const TickDeliveryInfo> records) {
    // The constructor reads front(), so it must not see an empty span. A new list counts one
    // reference, which adopt() takes over.
    return Ref<TickDeliveryList>::adopt(records.empty() ? nullptr : new TickDeliveryList(connection, records));
}

TickDeliveryList::TickDeliveryList(const ConnectionContext& connection, std::span<const TickDeliveryInfo> records)
    : d_connection(connection), d_first(records.front()), d_others(records.begin() + 1, records.end()) {}

Ref<TickDeliveryList> TickDeliveryList::copy() const {
    Ref<TickDeliveryList> copy = create(d_connection, {&d_first, 1});
    // Leaves room for the record that add() inserts next, so that the insertion doesn't allocate
    // again.
    copy->d_others.reserve(d_others.size() + 1);
    copy->d_others = d_others;
    return copy;
}

// Counts d_first as place 0 and d_others from 1. With data sets 5, 7 and 9, a search for 8 gives
// 2, and one for 10 gives 3, which is size(): check that before reading there.
size_t TickDeliveryList::placeOf(int64_t dataSetId) const {
    if (dataSetId <= d_first.dataSetId) return 0;
    return 1 +
           size_t(std::ranges::lower_bound(d_others, dataSetId, {}, &TickDeliveryInfo::dataSetId) - d_others.begin());
}

bool TickDeliveryList::contains(int64_t dataSetId) const {
    const size_t place = placeOf(dataSetId);
    return place < size() && (*this)[place].dataSetId == dataSetId;
}

void TickDeliveryList::insert(const TickDeliveryInfo& record) {
    const size_t place = placeOf(record.dataSetId);
    if (place > 0) {
        d_others.insert(d_others.begin() + ptrdiff_t(place - 1), record);
    } else {
        // A new oldest record pushes the former one into d_others: 5, 7 and 3 to insert become
        // d_first 3 and d_others 5, 7.
        d_others.insert(d_others.begin(), d_first);
        d_first = record;
    }
}

// The record must be there, and another one too. It is returned rather than destroyed, so that the
// caller can end it after unlocking.
TickDeliveryInfo TickDeliveryList::take(int64_t dataSetId) {
    const size_t place = placeOf(dataSetId);
    const auto next = d_others.begin() + ptrdiff_t(place > 0 ? place - 1 : 0);
    TickDeliveryInfo taken = std::move(*next);
    // For the first record, next is its successor. From 3, 5, 7 without 3: taken gets 5, the swap
    // makes 5 the first and 3 the taken one, and the emptied place of 5 is erased.
    if (place == 0) std::swap(taken, d_first);
    d_others.erase(next);
    // Gives memory back when less than a quarter is used, as with 1 record in room for 8, but not
    // in room for 4.
    if (4 * d_others.size() < d_others.capacity()) d_others.shrink_to_fit();
    return taken;
}

// ---- The table

bool DeliveryTable::add(const SubscriptionRegistryStreamId& stream, const TickDeliveryInfo& record) {
    TickDeliveryListPtr former;
    qormt::LockGuard guard(d_mutex);
    Ref<TickDeliveryList>& list = d_slots[placeOf(stream)].list;
    // replace() may grow the table, and the reference to the slot's list is then no longer valid.
    // So nothing uses it after this call.
    if (!list) return former = replace(stream, TickDeliveryList::create(stream.connection, {&record, 1})), true;
    if (list->contains(record.dataSetId)) return false;
    // New shares are taken from the table under the mutex, so a count of one can't rise while it
    // is held.
    if (!list->isOnlyReference()) former = std::exchange(list, list->copy());
    list->insert(record);
    return true;
}

bool DeliveryTable::remove(const SubscriptionRegistryStreamId& stream, int64_t dataSetId) {
    TickDeliveryListPtr former;
    TickDeliveryInfo removed;
    qormt::LockGuard guard(d_mutex);
    Ref<TickDeliveryList>& list = d_slots[placeOf(stream)].list;
    if (!list || !list->contains(dataSetId)) return false;
    // A list is never empty, so the last record goes with its whole list, and the slot becomes
    // free.
    if (list->size() == 1) return former = replace(stream, nullptr), true;
    if (!list->isOnlyReference()) former = std::exchange(list, list->copy());
    removed = list->take(dataSetId);
    return true;
}

bool DeliveryTable::removeStream(const SubscriptionRegistryStreamId& stream) {
    TickDeliveryListPtr former;
    qormt::LockGuard guard(d_mutex);
    former = replace(stream, nullptr);
    return former != nullptr;
}

bool DeliveryTable::update(const SubscriptionRegistryStreamId& stream, const TickDeliveryInfo& record) {
    std::vector<SubscriptionRegistryStreamId> present;
    qormt::LockGuard guard(d_mutex);
    for (const Slot& slot : d_slots) {
        if (slot.list && slot.list->contains(record.dataSetId)) present.push_back(slot.stream());
    }
    // add() and remove() lock the mutex themselves.
    guard.unlock();
    if (present.empty()) return false;

    // Added before it is removed elsewhere, so that a reader doesn't find the record on no stream
    // in between. If this stream has the data set already, its record stays as it is.
    add(stream, record);
    for (const SubscriptionRegistryStreamId& other : present) {
        if (other != stream) remove(other, record.dataSetId);
    }
    return true;
}

void DeliveryTable::clear() {
    // The new slots are allocated before locking, and the old ones destroyed after unlocking.
    // There must be some, as the searches mask with the size less one.
    std::vector<Slot> former(MIN_SLOTS);
    qormt::LockGuard guard(d_mutex);
    d_slots.swap(former);
    d_numStreams = 0;
}

size_t DeliveryTable::numStreams() const {
    qormt::LockGuard guard(d_mutex);
    return d_numStreams;
}

TickDeliveryListPtr DeliveryTable::find(const SubscriptionRegistryStreamId& stream) const {
    qormt::SpinningLockGuard guard(d_mutex, qormt::Patience::BRIEF);
    // The share is taken before the guard unlocks, so a writer can't end the list in between.
    return d_slots[placeOf(stream)].list;
}

void DeliveryTable::find(const ConnectionContext& connection, std::span<Lookup> lookups) const {
    // Taking a share of a list waits for all memory that is on its way. So ask for the slots of several streams, then
    // for their lists: they arrive side by side.
    constexpr size_t maxAtOnce = 16, cacheLineLength = 64;
    size_t places[maxAtOnce];
    qormt::SpinningLockGuard guard(d_mutex, qormt::Patience::BRIEF);
    while (!lookups.empty()) {
        const std::span<Lookup> some = lookups.first(std::min(lookups.size(), maxAtOnce));
        lookups = lookups.subspan(some.size());
        for (size_t i = 0; i < some.size(); ++i) {
            // Only the hash is worked out here. Looking into the slot now would wait for the
            // memory that is being asked for.
            places[i] = homeOf({some[i].streamId, connection});
            __builtin_prefetch(&d_slots[places[i]]);
        }
        for (size_t i = 0; i < some.size(); ++i) {
            places[i] = placeFrom(places[i], {some[i].streamId, connection});
            // The list is null for a free slot. Adding to it as a number avoids pointer arithmetic
            // on null, and a prefetch of an invalid address doesn't fault.
            const uintptr_t list = reinterpret_cast<uintptr_t>(d_slots[places[i]].list.get());
            __builtin_prefetch(reinterpret_cast<const void*>(list));
            __builtin_prefetch(reinterpret_cast<const void*>(list + cacheLineLength));
        }
        for (size_t i = 0; i < some.size(); ++i) some[i].list = d_slots[places[i]].list;
    }
}

size_t DeliveryTable::homeOf(const SubscriptionRegistryStreamId& stream) const {
    return SubscriptionRegistryStreamIdHashFunc()(stream) & (d_slots.size() - 1);
}

// Goes on from slot to slot, from the last to the first, until it meets the stream or a free slot.
// It ends because at least half of the slots are free.
size_t DeliveryTable::placeFrom(size_t home, const SubscriptionRegistryStreamId& stream) const {
    size_t place = home;
    const auto isOther = [&](const Slot& slot) {
        return slot.list && (slot.streamId != stream.streamId || slot.list->connection() != stream.connection);
    };
    while (isOther(d_slots[place])) place = (place + 1) & (d_slots.size() - 1);
    return place;
}

Ref<TickDeliveryList> DeliveryTable::replace(const SubscriptionRegistryStreamId& stream, Ref<TickDeliveryList> list) {
    // Must come before the place is looked up, since growing moves the streams. With 16 slots, the
    // ninth stream doubles them.
    if (list && 2 * d_numStreams >= d_slots.size()) grow();
    const size_t place = placeOf(stream);
    Slot& slot = d_slots[place];
    slot.streamId = stream.streamId;
    // From here on, list is the former one and slot.list the new one.
    std::swap(slot.list, list);
    if (slot.list && !list) ++d_numStreams;
    if (!slot.list && list) {
        --d_numStreams;
        closeGap(place);
    }
    return list;
}

// A search ends at a free slot: so the streams that have had to pass this one move up.
void DeliveryTable::closeGap(size_t gap) {
    const size_t mask = d_slots.size() - 1;
    for (size_t place = (gap + 1) & mask; d_slots[place].list; place = (place + 1) & mask) {
        // A stream whose home lies behind the gap can still be found, and stays. With the gap at 3
        // and a stream at 5: from home 4 the distances are 1 < 2, so it stays; from home 3 they
        // are 2 and 2, so it moves to 3 and leaves the gap at 5.
        if (((place - homeOf(d_slots[place].stream())) & mask) < ((place - gap) & mask)) continue;
        d_slots[gap] = std::move(d_slots[place]);
        gap = place;
    }
}

void DeliveryTable::grow() {
    // The loop runs over the old slots while d_slots is already the larger table, so placeOf()
    // gives the new places.
    for (Slot& slot : std::exchange(d_slots, std::vector<Slot>(2 * d_slots.size()))) {
        if (slot.list) d_slots[placeOf(slot.stream())] = std::move(slot);
    }
}

}  // namespace Tarnwell
