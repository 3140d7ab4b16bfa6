// Tracing: named handles whose levels are switched on from outside, and one sink for what they say.
//
// MOX_TRACE=IgmpSnoopingPacket/0-8,Mox/3 in the environment sets the levels of two handles.
#pragma once

#include <cstdint>
#include <sstream>
#include <string_view>

#include "framework/base/Time.h"

namespace Mox {

struct TraceRecord {
  Seconds time;
  std::string_view handle;
  int level;
  char const* file;
  int line;
  char const* function;
  std::string_view text;
};

using TraceSink = void (*)(TraceRecord const&);

/** Replaces the sink, which is standard error at first. Null brings that back. */
void traceSinkIs(TraceSink sink);

/** A name under which statements trace. The levels are read once, when the handle is made. */
class TraceHandle {
 public:
  /** With `isOnByDefault`, level 0 is on if the environment does not name the handle. */
  TraceHandle(char const* name, bool isOnByDefault);

  bool isOn(int level) const { return levels_ >> level & 1; }
  void write(int level, char const* file, int line, char const* function,
             std::string_view text) const;

 private:
  char const* name_;
  uint32_t levels_;
};

/** The levels, one bit each, that a setting like "A/0-8,B/3" gives to `name`, or `otherwise`. */
uint32_t traceLevels(std::string_view setting, std::string_view name, uint32_t otherwise);

/** `MOX_TRACE(handle, 8, "vlan " << vlan)`. The words are evaluated only if the level is on. */
#define MOX_TRACE(handle, level, words)                                    \
  do {                                                                     \
    if ((handle).isOn(level)) [[unlikely]] {                               \
      Mox::traceWords(handle, level, __FILE__, __LINE__, __func__,         \
                      [&](std::ostream& moxWords) { moxWords << words; }); \
    }                                                                      \
  } while (false)

/** Puts a trace into words and writes it. It is out of line, because levels are usually off. */
template <class Write>
[[gnu::cold, gnu::noinline]] void traceWords(TraceHandle const& handle, int level, char const* file,
                                             int line, char const* function, Write writeWords) {
  std::ostringstream words;
  writeWords(words);
  handle.write(level, file, line, function, words.str());
}

/** Traces the exception that is being handled, if there is one, and where it was stopped. Raises
 *  nothing. */
void traceException(char const* where);

/** Runs `action`. An exception is traced and goes no further: for places where one would end the
 *  process, or leave a change half done. */
template <class Action>
void contained(char const* where, Action&& action) {
  try {
    action();
  } catch (...) {
    traceException(where);
  }
}

/** Ends the process. It is for a broken invariant, after which no data can be trusted. */
[[noreturn]] void fatalError(char const* message);

}  // namespace Mox
