// The watchdog's thread of a soft-PLC board. Program and PLC show each other here that they live, and the
// texts of the PLC are copied into the log.

#include <algorithm>
#include <span>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/softplc/plc.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"
#include "platform/text.h"

void PLC::WdcThreadMetodo(PLC& first) {
  constexpr int passMs = 100, passesPerToggle = 3;  // so the toggle changes every 300 ms
  TWFlogger::Printf(logChannel_, "WdcThreadMetodo started");
  // From now on the PLC has its full three seconds to change its toggle, even if another board's watchdog has
  // already found the toggle unchanged.
  first.toggle_.with([](Toggle& toggle) { toggle.stillSinceMs.reset(); });
  for (int pass = 1; !disconnected_.wait(passMs); pass = (pass + 1) % passesPerToggle) {
    if (pass == 0) {
      // All boards share one area, which has one toggle for the program. The record of the first board holds
      // this toggle, so every watchdog changes it there. Two watchdogs could undo each other's change, but a
      // machine should have only one board anyway (see PLC).
      first.info_.with([](Info& info) { info.record.toggle = info.record.toggle == 0; });
      first.WriteInfo();
      WatchToggle(first);
    }
    DrainLog();
  }
  // 0 is the log channel "TWF".
  TWFlogger::Printf(0, "nShmConnesso non più SHMSTATE_RUN.  WdcThreadMetodo exit");
}

void PLC::WatchToggle(PLC& first) {
  constexpr std::int64_t longestStillMs = 3000;
  // This read matters only when `first` is another board. It renews that board's copy of the PLC's state. The
  // board's next connect writes the copy back into shared memory, where an old copy would bring old values
  // back.
  first.ReadState();
  const std::uint8_t present = ReadState().toggle;
  const std::int64_t now = plat::ticks_ms();
  // The PLC has one toggle for all boards. So what the watchdogs know of it is kept in the first board.
  const bool isNewlyLost = first.toggle_.with([&](Toggle& toggle) {
    // A change shows that the PLC lives. After a loss, the next loss is then reported again.
    if (present != toggle.last) {
      toggle = {.last = present, .stillSinceMs = {}};
      return false;
    }
    if (!toggle.stillSinceMs) toggle.stillSinceMs = now;
    return now - *toggle.stillSinceMs >= longestStillMs && !std::exchange(toggle.isLossReported, true);
  });
  // The bus drops this error while another one is pending. Then the next look has to raise it again.
  if (isNewlyLost && !TheBus.SetError(ACC_BUS::kindSoftPlc, accPlcLost, number_, nShmConnesso_)) {
    first.toggle_.with([](Toggle& toggle) { toggle.isLossReported = false; });
  }
}

void PLC::DrainLog() {
  // The PLC fills the ring in order. So the new texts begin at the first new entry that is found, and end
  // before the next entry that is not new. That entry is where the next call begins.
  const std::size_t begin = logPosition_;
  bool hasLogged = false;
  for (std::size_t i = 0; i < PLC_LOGENTRY::count; ++i) {
    const std::size_t position = (begin + i) % PLC_LOGENTRY::count;
    const std::size_t offset = position * sizeof(PLC_LOGENTRY);
    const bool isNew = logArea_.load<std::uint32_t>(offset) != 0;
    hasLogged |= isNew;
    if (!hasLogged) continue;
    logPosition_ = position;
    if (!isNew) return;

    PLC_LOGENTRY entry;
    logArea_.read(offset, std::as_writable_bytes(std::span(&entry, 1)));
    // The PLC may fill the entry again from here on.
    logArea_.store<std::uint32_t>(offset, 0);
    const std::string_view text(entry.text.begin(), std::ranges::find(entry.text, '\0'));
    TWFlogger::Printf(logChannel_, "%s", plat::utf8_from_any(text).c_str());
  }
}
