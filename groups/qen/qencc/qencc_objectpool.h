// Objects that are made once and used again and again, by many threads. Taking one and giving it back allocates nothing
// and takes no lock, except where the pool has to grow.
#pragma once

#include <functional>
#include <list>
#include <memory>

#include "qenma_factory.h"
#include "qenma_pool.h"
#include "qormt_mutex.h"

namespace Tarnwell::qencc {

template <class T>
class ObjectPool final : public qenma::Factory<T> {
public:
    using Creator = std::function<T()>;
    using Resetter = std::function<void(T*)>;

    // The resetter is applied to every object that comes back. The pool grows by so many objects at a time; for -1 by
    // 1, 2, 4 ... 32.
    explicit ObjectPool(
        Creator creator = [] { return T(); }, Resetter resetter = [](T*) {}, int growth = -1)
        : d_creator(std::move(creator)),
          d_resetter(std::move(resetter)),
          d_growth(growth < 0 ? qenma::ChunkGrowth()
                              : qenma::ChunkGrowth(qenma::GrowthStrategy::e_CONSTANT, std::max(growth, 1))) {}
    ObjectPool(const ObjectPool&) = delete;
    ObjectPool& operator=(const ObjectPool&) = delete;

    // The objects belong to the pool, which destroys them all at its end.
    T* getObject() {
        qenma::BlockHeader* const free = d_free.pop();
        return free ? static_cast<T*>(free->data()) : grow();
    }
    void releaseObject(T* object) {
        d_resetter(object);
        d_free.push(qenma::BlockHeader::of(object));
    }

    T* createObject() override { return getObject(); }
    void deleteObject(T* object) override { releaseObject(object); }

    // Comes back with its last reference.
    std::shared_ptr<T> getShared() {
        return {getObject(), [this](T* object) { releaseObject(object); }};
    }

private:
    struct Node {
        explicit Node(const Creator& creator) : object(creator()) {}

        qenma::BlockHeader header;
        T object;
    };
    static_assert(alignof(T) <= alignof(qenma::BlockHeader), "the header stands right before the object");

    T* grow() {
        qormt::LockGuard guard(d_mutex);
        const int count = d_growth.next();
        guard.unlock();
        std::list<Node> created;
        for (int i = 0; i < count; ++i) {
            created.emplace_back(d_creator).header.list = qenma::ConcurrentFreeLists::ownList();
        }
        T* const first = &created.front().object;
        for (Node& node : created) {
            if (&node.object != first) d_free.push(&node.header);
        }
        guard.lock();
        d_nodes.splice(d_nodes.end(), created);
        return first;
    }

    const Creator d_creator;
    const Resetter d_resetter;
    qenma::ConcurrentFreeLists d_free;
    qormt::Mutex d_mutex;
    qenma::ChunkGrowth d_growth GUARDED_BY(d_mutex);
    std::list<Node> d_nodes GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qencc
