// What the snooping agent does to the packets that it lets pass.
#pragma once

#include "PlatformTypes.h"
#include "platform/IpHdr.h"

namespace Bridging::IgmpSnooping {

/** Cuts the groups that `groupList` flags out of an IGMPv3 membership report, in place, and brings
 *  the lengths and checksums up to date. The report begins at the frame's front offset, behind
 *  `ipHdr`. False tells that the frame must not be sent: no group is left, or the report is broken.
 *
 *  The caller makes sure that the frame is an IGMPv3 report, and verifies its IP and IGMP
 * checksums. The editor checks neither: it writes new checksums, which would make a damaged report
 * valid. */
bool doIgmpV3MembershipReportFilterEdit(Mox::Ptr<Kivu::Pkt> const& pkt,
                                        Mox::Ptr<Ombu::Igmp::GroupList const> const& groupList,
                                        Mox::Ptr<Kivu::IpHdr> const& ipHdr);

}  // namespace Bridging::IgmpSnooping
