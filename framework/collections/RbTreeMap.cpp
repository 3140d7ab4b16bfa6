#include "framework/collections/RbTreeMap.h"

namespace Mox {

RbTreeEntry* RbTreeMapGeneric::first(RbTreeEntry* subtree) {
  while (subtree && subtree->left) subtree = subtree->left.ptr();
  return subtree;
}

RbTreeEntry* RbTreeMapGeneric::next(RbTreeEntry* entry) {
  if (entry->right) return first(entry->right.ptr());
  while (entry->parent && entry->parent->right == entry) entry = entry->parent;
  return entry->parent;
}

void RbTreeMapGeneric::memberNewChild(RbTreeEntry* parent, Ptr<RbTreeEntry> const& entry,
                                      bool isLeft) {
  entry->parent = parent;
  entry->isRed_ = true;
  (parent ? child(parent, isLeft) : root) = entry;
  balanceAfterInsertion(entry.ptr());
  ++version;
  ++count;
}

void RbTreeMapGeneric::memberReplace(Ptr<RbTreeEntry> const& old, Ptr<RbTreeEntry> const& entry) {
  takePlace(old.ptr(), entry.ptr());
  ++version;
}

bool RbTreeMapGeneric::_memberDelG(Ptr<RbTreeEntry> const& entry) {
  if (top(entry.ptr()) != root.ptr()) return false;
  if (entry->left && entry->right) {
    // The next entry has no left child. It leaves its own place, and then takes this one.
    Ptr<RbTreeEntry> const successor(next(entry.ptr()));
    _memberDelG(successor);
    takePlace(entry.ptr(), successor.ptr());
    return true;
  }
  RbTreeEntry* const parent = entry->parent;
  bool const isLeft = parent && parent->left == entry;
  Ptr<RbTreeEntry> const only = std::move(entry->left ? entry->left : entry->right);
  if (only) only->parent = parent;
  linkTo(entry.ptr()) = only;
  entry->parent = nullptr;
  if (only) {
    only->isRed_ = false;
  } else if (!entry->isRed_) {
    balanceAfterRemoval(parent, isLeft);
  }
  ++version;
  --count;
  return true;
}

void RbTreeMapGeneric::deleteAll() {
  ++version;
  count = 0;
  // The root is taken out first, so that the destructors of the entries find an empty tree.
  unlink(std::move(root));
}

/** Takes a subtree apart, so that an entry that lives on keeps none of the others alive. */
void RbTreeMapGeneric::unlink(Ptr<RbTreeEntry> const subtree) {
  if (!subtree) return;
  subtree->parent = nullptr;
  unlink(std::move(subtree->right));
  unlink(std::move(subtree->left));
}

RbTreeEntry const* RbTreeMapGeneric::top(RbTreeEntry const* entry) {
  while (entry->parent) entry = entry->parent;
  return entry;
}

/** The pointer that holds a linked entry. */
Ptr<RbTreeEntry>& RbTreeMapGeneric::linkTo(RbTreeEntry const* entry) {
  if (!entry->parent) return root;
  return child(entry->parent, entry->parent->left == entry);
}

/** Gives the links and colour of `old` to `entry`, which is not linked. */
void RbTreeMapGeneric::takePlace(RbTreeEntry* old, RbTreeEntry* entry) {
  Ptr<RbTreeEntry> const hold(old);
  linkTo(old) = Ptr<RbTreeEntry>(entry);
  entry->parent = std::exchange(old->parent, nullptr);
  entry->left = std::move(old->left);
  entry->right = std::move(old->right);
  entry->isRed_ = old->isRed_;
  if (entry->left) entry->left->parent = entry;
  if (entry->right) entry->right->parent = entry;
}

/** The child on the other side takes the entry's place, and the entry becomes its child. */
void RbTreeMapGeneric::rotate(RbTreeEntry* entry, bool toLeft) {
  Ptr<RbTreeEntry>& link = linkTo(entry);
  Ptr<RbTreeEntry>& inner = child(entry, !toLeft);
  RbTreeEntry* const up = inner.ptr();
  // Three pointers pass their targets round, so no count changes.
  std::swap(link, inner);
  std::swap(inner, child(up, toLeft));
  if (inner) inner->parent = entry;
  up->parent = std::exchange(entry->parent, up);
}

void RbTreeMapGeneric::balanceAfterInsertion(RbTreeEntry* entry) {
  while (isRed(entry->parent)) {
    RbTreeEntry* parent = entry->parent;
    RbTreeEntry* const grandparent = parent->parent;
    bool const isLeft = grandparent->left == parent;
    RbTreeEntry* const uncle = child(grandparent, !isLeft).ptr();
    if (isRed(uncle)) {
      parent->isRed_ = uncle->isRed_ = false;
      grandparent->isRed_ = true;
      entry = grandparent;
      continue;
    }
    if (child(parent, !isLeft) == entry) {
      rotate(parent, isLeft);
      std::swap(parent, entry);
    }
    parent->isRed_ = false;
    grandparent->isRed_ = true;
    rotate(grandparent, !isLeft);
  }
  root->isRed_ = false;
}

/** Restores the balance when the side `isLeft` of `parent` has one black entry too few. */
void RbTreeMapGeneric::balanceAfterRemoval(RbTreeEntry* parent, bool isLeft) {
  while (parent) {
    RbTreeEntry* sibling = child(parent, !isLeft).ptr();
    if (isRed(sibling)) {
      sibling->isRed_ = false;
      parent->isRed_ = true;
      rotate(parent, isLeft);
      sibling = child(parent, !isLeft).ptr();
    }
    bool const isNearRed = isRed(child(sibling, isLeft).ptr());
    bool const isFarRed = isRed(child(sibling, !isLeft).ptr());
    if (isNearRed || isFarRed) {
      if (!isFarRed) {
        child(sibling, isLeft)->isRed_ = false;
        sibling->isRed_ = true;
        rotate(sibling, !isLeft);
        sibling = child(parent, !isLeft).ptr();
      }
      sibling->isRed_ = std::exchange(parent->isRed_, false);
      child(sibling, !isLeft)->isRed_ = false;
      rotate(parent, isLeft);
      return;
    }
    sibling->isRed_ = true;
    if (std::exchange(parent->isRed_, false)) return;
    isLeft = parent->parent && parent->parent->left == parent;
    parent = parent->parent;
  }
}

}  // namespace Mox
