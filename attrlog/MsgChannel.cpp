/*
 * Holds the constrainer of the process, and lends it an id and a parent for one scope. Anchors can
 * nest, because each puts back what it found.
 */
#include "attrlog/MsgChannel.h"

namespace Mox::MsgChannel {
namespace {

Ptr<Constrainer> globalConstrainer;

}  // namespace

Ptr<Constrainer> const& constrainer() {
  return globalConstrainer;
}

void constrainerIs(Ptr<Constrainer> const& constrainer) {
  globalConstrainer = constrainer;
}

// The anchor keeps the constrainer it started with, so the destructor restores that one even if
// another was installed meanwhile.
DeserializingEidAnchor::DeserializingEidAnchor(EntityId eid, Entity* parent)
    : constrainer_(globalConstrainer) {
  if (!constrainer_) return;
  savedEid_ = constrainer_->deserializingEid();
  savedParent_ = constrainer_->deserializingInParent();
  constrainer_->deserializingEidIs(eid);
  constrainer_->deserializingInParentIs(parent);
}

DeserializingEidAnchor::~DeserializingEidAnchor() {
  if (!constrainer_) return;
  constrainer_->deserializingEidIs(savedEid_);
  constrainer_->deserializingInParentIs(savedParent_);
}

}  // namespace Mox::MsgChannel
