/*
 * Decides which trace levels a handle has on, and passes trace records to a replaceable sink, by
 * default standard error. A handle reads the MOX_TRACE setting once, in its constructor, so later
 * changes of the environment do not reach it. Stopped exceptions are reported through the same
 * path, while fatal errors bypass the sink and end the process.
 */
#include "framework/base/Trace.h"

#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <exception>

namespace Mox {
namespace {

void writeToStandardError(TraceRecord const& r) {
  std::fprintf(stderr, "%.6f %.*s/%d %s:%d %s: %.*s\n", r.time, static_cast<int>(r.handle.size()),
               r.handle.data(), r.level, r.file, r.line, r.function,
               static_cast<int>(r.text.size()), r.text.data());
}

TraceSink sink = writeToStandardError;

/** The handle is made on first use, because the load of a library may trace. */
TraceHandle const& frameworkTrace() {
  static TraceHandle const handle("Mox", true);
  return handle;
}

constexpr uint32_t levelCount = 32;

/** "3" is level 3, "0-8" all levels from 0 to 8; anything else is none. */
uint32_t levelRange(std::string_view text) {
  auto const end = text.data() + text.size();
  uint32_t low = 0;
  auto read = std::from_chars(text.data(), end, low);
  uint32_t high = low;
  if (read.ec == std::errc() && read.ptr != end && *read.ptr == '-') {
    read = std::from_chars(read.ptr + 1, end, high);
  }
  if (read.ec != std::errc() || read.ptr != end) return 0;
  uint32_t levels = 0;
  // The bound by `levelCount` keeps the shift below 32 and ends the loop even when `high` is the
  // largest uint32_t.
  for (uint32_t level = low; level <= high && level < levelCount; ++level) levels |= 1u << level;
  return levels;
}

}  // namespace

Seconds now() {
  auto const sinceStart = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration<Seconds>(sinceStart).count();
}

void traceSinkIs(TraceSink newSink) {
  sink = newSink ? newSink : writeToStandardError;
}

// In "Mox/0-2,Net/3" the name "Net" gets mask 8. The first entry with the name decides, even if
// its levels are malformed and give 0; `otherwise` is for names without an entry.
uint32_t traceLevels(std::string_view setting, std::string_view name, uint32_t otherwise) {
  while (!setting.empty()) {
    std::string_view const entry = setting.substr(0, setting.find(','));
    // The last entry has no comma behind it, so the prefix is capped at what is left.
    setting.remove_prefix(std::min(entry.size() + 1, setting.size()));
    // Searching from the back allows slashes within the name.
    size_t const slash = entry.rfind('/');
    if (slash != entry.npos && entry.substr(0, slash) == name) {
      return levelRange(entry.substr(slash + 1));
    }
  }
  return otherwise;
}

TraceHandle::TraceHandle(char const* name, bool isOnByDefault) : name_(name) {
  char const* const setting = std::getenv("MOX_TRACE");
  // The default 1 is a mask, so it turns on level 0 alone.
  levels_ = traceLevels(setting ? setting : "", name, isOnByDefault ? 1 : 0);
}

void TraceHandle::write(int level, char const* file, int line, char const* function,
                        std::string_view text) const {
  sink({now(), name_, level, file, line, function, text});
}

void traceException(char const* where) {
  // A bare `throw` with no current exception would terminate the process.
  if (!std::current_exception()) return;
  // Tracing allocates, and may itself fail for want of memory.
  try {
    try {
      throw;
    } catch (std::exception const& e) {
      MOX_TRACE(frameworkTrace(), 0, "exception stopped in " << where << ": " << e.what());
    } catch (...) {
      MOX_TRACE(frameworkTrace(), 0, "unknown exception stopped in " << where);
    }
  } catch (...) {
  }
}

void fatalError(char const* message) {
  std::fprintf(stderr, "fatal: %s\n", message);
  std::abort();
}

}  // namespace Mox
