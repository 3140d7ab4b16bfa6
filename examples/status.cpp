// Publishing a status: the timers of a VLAN follow its configuration until a querier is heard.

#include <iostream>

#include "IgmpSnoopingStatus.h"

using namespace Bridging::IgmpSnooping;

namespace {

void printTimers(char const* when, IgmpContextStatus const& context) {
  std::cout << when << ": query interval " << context.queryInterval() << ", robustness "
            << context.robustness() << ", members expire after "
            << context.groupMembershipInterval() << " seconds\n";
}

}  // namespace

int main() {
  auto const protocol = igmpProtocolConfigFactory("igmp");
  Mox::Ptr<IgmpContextConfig> const config = protocol->contextConfigIs(20);
  auto const status = igmpProtocolStatusFactory("igmp");
  Mox::Ptr<IgmpContextStatus> const context = status->contextStatusIs(config);
  printTimers("as configured first", *context);
  config->queryIntervalIs(60);
  printTimers("configured anew", *context);
  context->lastQueryQueryIntervalIs(30);
  printTimers("after a query", *context);
  // Contexts keep their owner alive until they are deleted.
  protocol->contextConfigDelAll();
}
