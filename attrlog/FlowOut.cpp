/*
 * Keeps the marks by which a flush learns what to send. One word holds a bit for each logged
 * attribute, and a list holds an entry where more is needed, such as dirty keys, a bookmark or the
 * rest of a string. Reads that find no entry answer with an empty default, writes make one through
 * pendingIs, and fullCopyIs takes it out again.
 */
#include "attrlog/FlowOut.h"

#include <algorithm>

namespace Mox::NboAttrLog {

void QueueLink::append(QueueLink& link) {
  // Leaving first closes the gap in the old ring; otherwise its neighbours would still point at
  // the link after it had moved.
  link.leave();
  link.previous_ = previous_;
  link.next_ = this;
  previous_->next_ = &link;
  previous_ = &link;
}

void QueueLink::leave() {
  previous_->next_ = next_;
  next_->previous_ = previous_;
  // A link that points at itself can leave again without effect, as it may in its destructor.
  previous_ = next_ = this;
}

bool KeyOrder::operator()(Value const& a, Value const& b) const {
  if (isOrdered) return a < b;
  uint32_t const hashA = a.reversedHash();
  uint32_t const hashB = b.reversedHash();
  // Keys with equal hashes fall back to their own order, or the set would take two different keys
  // for one.
  return hashA != hashB ? hashA < hashB : a < b;
}

FlowOut::FlowOut(StreamAdapter& adapter, TypeLog const& log, AttributeId start)
    : adapter_(adapter), log_(log) {
  allFromIs(start);
}

void FlowOut::allFromIs(AttributeId start) {
  uint64_t owed = 0;
  for (auto const& a : log_.attributes()) owed |= a.id >= start ? a.bit : 0;
  // The xor turns the bits of the collections round. With a single at bit 1 and a collection at
  // bit 2, both owed give 3 ^ 2 = 1; nothing owed gives 2, the word that hasDirtyAttributes
  // compares with.
  dirtyWord_ = owed ^ log_.hasSyncedBits();
}

bool FlowOut::hasDirtyAttributes() const {
  return owesAnnouncement || dirtyWord_ != log_.hasSyncedBits() ||
         std::ranges::any_of(pending_, [](Pending const& p) {
           return p.owesAbort || p.owesCopyAfterWalk || !p.dirtyKeys.empty();
         });
}

bool FlowOut::owes(LoggedAttribute const& a, Value key) const {
  if (!a.isCollection()) return isDirty(a);
  KeySet const* const keys = dirtyKeys(a);
  return !hasSynced(a) || owesCopyAfterWalk(a) || (keys && keys->contains(key));
}

FlowOut::Pending& FlowOut::pendingIs(LoggedAttribute const& a) {
  Pending* const found = pending(a);
  return found ? *found : pending_.emplace_front(a);
}

FlowOut::KeySet const* FlowOut::dirtyKeys(LoggedAttribute const& a) const {
  Pending const* const p = pending(a);
  return p && !p->dirtyKeys.empty() ? &p->dirtyKeys : nullptr;
}

bool FlowOut::dirtyKeyIs(LoggedAttribute const& a, Value key) {
  KeySet& keys = pendingIs(a).dirtyKeys;
  auto const place = keys.lower_bound(key);
  if (place != keys.end() && *place == key) return false;
  keys.emplace_hint(place, key);
  return true;
}

void FlowOut::limitDirtyKeys(LoggedAttribute const& a, size_t limit) {
  Pending& p = pendingIs(a);
  if (p.dirtyKeys.size() < limit) return;
  // fullCopyIs destroys the entry behind p, so nothing may use p after it.
  if (!p.bookmark) return fullCopyIs(a);
  p.dirtyKeys.clear();
  p.owesCopyAfterWalk = true;
}

bool FlowOut::owesCopyAfterWalk(LoggedAttribute const& a) const {
  Pending const* const p = pending(a);
  return p && p->owesCopyAfterWalk;
}

void FlowOut::fullCopyIs(LoggedAttribute const& a) {
  pending_.remove_if([&](Pending const& p) { return p.attribute == &a; });
  hasSyncedIs(a, false);
}

void FlowOut::dirtyKeyDel(LoggedAttribute const& a, Value key) {
  Pending* const p = pending(a);
  if (!p) return;
  auto const found = p->dirtyKeys.find(key);
  if (found != p->dirtyKeys.end()) p->dirtyKeys.erase(found);
}

Value FlowOut::bookmark(LoggedAttribute const& a) const {
  Pending const* const p = pending(a);
  return p ? static_cast<Value const&>(p->bookmark) : Value();
}

size_t FlowOut::sentKeys(LoggedAttribute const& a) const {
  Pending const* const p = pending(a);
  return p ? p->sentKeys : 0;
}

void FlowOut::bookmarkIs(LoggedAttribute const& a, Value key, size_t sentKeys) {
  Pending& p = pendingIs(a);
  p.bookmark = key;
  p.sentKeys = sentKeys;
}

std::optional<String8::IteratorConst> FlowOut::valueIter(LoggedAttribute const& a) const {
  Pending const* const p = pending(a);
  return p ? p->valueIter : std::nullopt;
}

void FlowOut::valueIterIs(LoggedAttribute const& a, String8::IteratorConst const& rest) {
  pendingIs(a).valueIter = rest;
}

void FlowOut::freeResyncState(LoggedAttribute const& a) {
  Pending* const p = pending(a);
  if (!p) return;
  p->bookmark = Value();
  p->sentKeys = 0;
  p->valueIter.reset();
}

void FlowOut::abort(LoggedAttribute const& a) {
  Pending* const p = pending(a);
  if (!p) return;
  // Only a string with a rest has pieces to be given up. This has to be read before
  // freeResyncState clears it, and |= keeps an abort that is owed already.
  p->owesAbort |= p->valueIter.has_value();
  freeResyncState(a);
}

LoggedAttribute const* FlowOut::pendingAbortDel() {
  for (Pending& p : pending_) {
    if (std::exchange(p.owesAbort, false)) return p.attribute;
  }
  return nullptr;
}

}  // namespace Mox::NboAttrLog
