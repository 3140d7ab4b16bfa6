#include "attrlog/Record.h"

namespace Mox::NboAttrLog {

void traceFailure(char const* what, String8 const& peerName) noexcept {
  static TraceHandle const trace("AttrLog", true);
  // Tracing allocates, and may itself fail for want of memory.
  contained("the trace of the attribute log", [&] {
    try {
      throw;
    } catch (std::exception const& e) {
      MOX_TRACE(trace, 0, "peer " << peerName << ": " << what << ": " << e.what());
    } catch (...) {
      MOX_TRACE(trace, 0, "peer " << peerName << ": " << what << ": unknown exception");
    }
  });
}

}  // namespace Mox::NboAttrLog
