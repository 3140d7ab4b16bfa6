// What the snooping agent does to the packets that it lets pass.
#pragma once

#include "PlatformTypes.h"
#include "platform/IpHdr.h"

namespace Bridging::IgmpSnooping {

/** Cuts the groups that `groupList` flags out of an IGMPv3 membership report, in place, and brings
 *  the lengths and checksums up to date. The report begins at the frame's front offset, behind
 *  `ipHdr`. False tells that the frame must not be sent: no group is left, or the report is broken.
 */
bool doIgmpV3MembershipReportFilterEdit(Mox::Ptr<Kivu::Pkt> const& pkt,
                                        Mox::Ptr<Ombu::Igmp::GroupList const> const& groupList,
                                        Mox::Ptr<Kivu::IpHdr> const& ipHdr);

}  // namespace Bridging::IgmpSnooping
