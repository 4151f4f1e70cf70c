// Data in the order of their keys, for many threads. Whoever adds data gets a handle by which it can move or remove
// them, and which keeps them when they have left the list. Data are destroyed with no lock held.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "qormt_mutex.h"

namespace Tarnwell::qencc {

template <class Key, class Data>
class SkipList {
public:
    class Node;
    using NodeHandle = std::shared_ptr<Node>;
    using Nodes = std::multimap<Key, NodeHandle>;

    class Node {
    public:
        explicit Node(Data data) : data(std::move(data)) {}

        const Data data;

    private:
        friend SkipList;
        bool d_isListed = false;
        typename Nodes::iterator d_position;
    };

    // Where isNewFront is given, it tells whether the node is the first one now.

    // Behind the nodes with an equal key.
    NodeHandle add(const Key& key, Data data, bool* isNewFront = nullptr) {
        const auto node = std::make_shared<Node>(std::move(data));
        qormt::LockGuard guard(d_mutex);
        place(*node, d_nodes.emplace(key, node), isNewFront);
        return node;
    }

    // Both give 0, or 1 when the node isn't in the list. An updated node goes before those with an equal key.
    int update(const NodeHandle& node, const Key& newKey, bool* isNewFront = nullptr) {
        qormt::LockGuard guard(d_mutex);
        if (!node->d_isListed) return 1;
        auto taken = d_nodes.extract(node->d_position);
        taken.key() = newKey;
        place(*node, d_nodes.insert(d_nodes.lower_bound(newKey), std::move(taken)), isNewFront);
        return 0;
    }
    int remove(const NodeHandle& node) {
        qormt::LockGuard guard(d_mutex);
        if (!std::exchange(node->d_isListed, false)) return 1;
        d_nodes.erase(node->d_position);
        return 0;
    }

    // The caller destroys them.
    Nodes removeAll() {
        Nodes removed;
        qormt::LockGuard guard(d_mutex);
        removed.swap(d_nodes);
        for (const auto& [key, node] : removed) node->d_isListed = false;
        return removed;
    }

    // Null when the list is empty.
    NodeHandle front() const {
        qormt::LockGuard guard(d_mutex);
        return d_nodes.empty() ? nullptr : d_nodes.begin()->second;
    }
    std::optional<Key> frontKey() const {
        qormt::LockGuard guard(d_mutex);
        return d_nodes.empty() ? std::nullopt : std::optional(d_nodes.begin()->first);
    }

    int length() const {
        qormt::LockGuard guard(d_mutex);
        return static_cast<int>(d_nodes.size());
    }

private:
    void place(Node& node, typename Nodes::iterator position, bool* isNewFront) REQUIRES(d_mutex) {
        node.d_isListed = true;
        node.d_position = position;
        if (isNewFront) *isNewFront = position == d_nodes.begin();
    }

    mutable qormt::Mutex d_mutex;
    Nodes d_nodes GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qencc
