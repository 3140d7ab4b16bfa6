// A queue of counted pointers, and its iterators, which survive changes.
#pragma once

#include "framework/base/Collection.h"

namespace Mox {

template <class T>
class LinkedQueueNode : public PtrInterface {
 public:
  LinkedQueueNode(Ptr<T> v, uint32_t qkey) : value(std::move(v)), qkey_(qkey) {}

  /** The place in the queue. Keys grow from head to tail, and may wrap around once. Only a key that
   *  has wrapped is 0. */
  uint32_t fwkQkey() const { return qkey_; }

  Ptr<T> value;
  Ptr<LinkedQueueNode> next;

 private:
  uint32_t const qkey_;
};

/** A copy of a queue has nodes of its own, which point to the same objects. */
template <class T>
class LinkedQueue : public BaseRefCollection<LinkedQueueNode<T>> {
 public:
  using Node = LinkedQueueNode<T>;
  class IteratorConst;
  class Iterator;

  uint32_t version = 0;
  uint32_t count = 0;
  Ptr<Node> head;
  Node* tail = nullptr;

  /** `firstQkey` is the key of the first node. */
  explicit LinkedQueue(uint32_t firstQkey = 1) : nextQkey_(firstQkey) {}
  LinkedQueue(LinkedQueue const& other) : LinkedQueue() {
    append(other);
    version = 0;
  }
  ~LinkedQueue() override { deleteAll(); }

  /** An assignment adds 1 to the version, however long the queues are. */
  LinkedQueue& operator=(LinkedQueue const& other) {
    if (this == &other) return *this;
    uint32_t const before = version;
    deleteAll();
    append(other);
    version = before + 1;
    return *this;
  }

  void memberQEnq(Ptr<T> value) {
    auto node = make<Node>(std::move(value), nextQkey_);
    Node* const last = node.ptr();
    (tail ? tail->next : head) = std::move(node);
    tail = last;
    ++nextQkey_;
    ++version;
    ++count;
  }

  void memberQDel(T const* value) {
    Node* previous = nullptr;
    Node* node = head.ptr();
    while (node && node->value != value) {
      previous = node;
      node = node->next.ptr();
    }
    if (!node) return onDeleteMemberNotFound(value);
    if (tail == node) tail = previous;
    Ptr<Node> next = std::move(node->next);
    (previous ? previous->next : head) = std::move(next);
    ++version;
    --count;
  }

  /** The nodes go one by one, so that a long queue nests no destructors. */
  void deleteAll() {
    tail = nullptr;
    count = 0;
    ++version;
    for (Ptr<Node> node = std::move(head); node;) node = Ptr<Node>(std::move(node->next));
  }

  /** Tells a subclass that `memberQDel` has not found its value. */
  virtual void onDeleteMemberNotFound(T const*) {}

 private:
  void append(LinkedQueue const& other) {
    for (IteratorConst it(other); it.entry; it.advance()) memberQEnq(it.entry->value);
  }

  /** The first node with a later key. The node with the given key may have left the queue. */
  Node* after(uint32_t qkey) const {
    Node* node = head.ptr();
    // The distance tells which key is the later one, also where the keys wrap.
    while (node && static_cast<int32_t>(node->fwkQkey() - qkey) <= 0) node = node->next.ptr();
    return node;
  }

  uint32_t nextQkey_;
};

template <class T>
class LinkedQueue<T>::IteratorConst : public BaseIteratorConst<Node, true> {
 public:
  /** The queue's version when the iterator last moved. */
  uint32_t version = 0;

  IteratorConst() = default;
  explicit IteratorConst(LinkedQueue const& queue) : IteratorConst(&queue) {}
  /** Starts at `node`, or without one at the head. */
  explicit IteratorConst(LinkedQueue const* queue, Node* node = nullptr)
      : BaseIteratorConst<Node, true>{queue, node    ? Ptr<Node>(node)
                                             : queue ? queue->head
                                                     : nullptr},
        version(queue ? queue->version : 0) {}

  void advance() {
    if (!this->entry) return;
    auto const& queue = static_cast<LinkedQueue const&>(*this->collection);
    this->entry = version == queue.version ? Ptr<Node>(this->entry->next)
                                           : Ptr<Node>(queue.after(this->entry->fwkQkey()));
    version = queue.version;
  }
  IteratorConst& operator++() {
    advance();
    return *this;
  }

  /** The current value. An iterator at the end has none, and must not be asked. */
  T* ptr() const { return this->entry->value.ptr(); }
  /** Whether the current key can resume a walk. The key 0 cannot: it means "none". */
  bool hasBookmark() const { return this->entry && this->entry->fwkQkey() != 0; }
};

template <class T>
class LinkedQueue<T>::Iterator : public IteratorConst {
 public:
  explicit Iterator(LinkedQueue& queue) : IteratorConst(queue) {}
};

}  // namespace Mox
