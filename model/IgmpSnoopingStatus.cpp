// The hand-written parts of the status model: the timers of a context, and whole records of
// counters.

#include "IgmpSnoopingStatus.h"

#include <cmath>

namespace Bridging::IgmpSnooping {
namespace {

/** The low 32 bits of the whole seconds. NaN, and a time that does not fit 64 bits, give 0. */
uint32_t wholeSeconds(Mox::Seconds seconds) {
  constexpr double limit = 9223372036854775808.0;
  if (!(std::abs(seconds) < limit)) return 0;
  return static_cast<uint32_t>(static_cast<int64_t>(seconds));
}

uint32_t counterOf(Mox::PtrInterface const& record, Mox::AttrTable const& counter) {
  return counter.get(record).as<uint32_t>();
}

/** Sets each counter of a record to what `newValue` makes of it, in the order of their declaration.
 */
template <class NewValue>
void setCounters(Mox::PtrInterface& record, std::span<Mox::AttrTable const> counters,
                 NewValue newValue) {
  Mox::Ptr<Mox::PtrInterface> const hold(&record);
  for (auto const& counter : counters) {
    if (!counter.access.set) continue;
    uint32_t const value = newValue(counter);
    counter.set(record, Mox::Value::of(value));
  }
}

}  // namespace

void IgmpContextIntfCounter::doCopy(Mox::Ptr<IgmpContextIntfCounter> const& from) {
  Mox::ValidPtr<IgmpContextIntfCounter> const source(from);
  setCounters(*this, moxTable.attributes,
              [&](auto const& counter) { return counterOf(*source, counter); });
}

void IgmpContextIntfCounter::doSubtract(Mox::Ptr<IgmpContextIntfCounter> const& what) {
  Mox::ValidPtr<IgmpContextIntfCounter> const other(what);
  setCounters(*this, moxTable.attributes, [&](auto const& counter) {
    uint32_t const mine = counterOf(*this, counter);
    return mine - counterOf(*other, counter);
  });
}

VlanId IgmpContextStatus::vlanIdFrom(Mox::Ptr<IgmpContextConfig> const& config) {
  return config ? config->vlanId() : VlanId();
}

// The values of the last query that was heard take precedence over the configuration.

uint32_t IgmpContextStatus::robustness() const {
  if (lastQueryRobustness() != 0) return lastQueryRobustness();
  auto const configured = config();
  return configured ? configured->robustness() : 0;
}

uint32_t IgmpContextStatus::queryInterval() const {
  if (lastQueryQueryInterval() != 0) return lastQueryQueryInterval();
  auto const configured = config();
  return configured ? wholeSeconds(configured->queryInterval()) : 0;
}

uint32_t IgmpContextStatus::restartQueryInterval() const {
  constexpr IgmpSnoopingRestartConstants constants;
  if (auto const configured = config(); configured && configured->restartQueryInterval() > 0) {
    return wholeSeconds(config()->restartQueryInterval());
  }
  if (queryInterval() > constants.restartMaxQueryInterval()) {
    return constants.restartMaxQueryInterval() / constants.restartSpeedupFactor();
  }
  return queryInterval() / constants.restartSpeedupFactor();
}

Mox::Seconds IgmpContextStatus::groupMembershipInterval() const {
  uint32_t const robust = robustness();
  return robust * queryInterval() + queryResponseInterval();
}

Mox::Seconds IgmpContextStatus::otherQuerierPresentInterval() const {
  uint32_t const robust = robustness();
  return robust * queryInterval() + 0.5 * queryResponseInterval();
}

}  // namespace Bridging::IgmpSnooping
