// The thread that exchanges signs of life with the soft PLC, and copies its log.

#include <algorithm>
#include <span>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/softplc/plc.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"
#include "platform/text.h"

void PLC::WdcThreadMetodo(PLC& first) {
  constexpr int passMs = 100, passesPerToggle = 3;
  TWFlogger::Printf(logChannel_, "WdcThreadMetodo started");
  first.toggle_.with([](Toggle& toggle) { toggle.stillSinceMs.reset(); });
  for (int pass = 1; !disconnected_.wait(passMs); pass = (pass + 1) % passesPerToggle) {
    if (pass == 0) {
      first.info_.with([](Info& info) { info.record.toggle = info.record.toggle == 0; });
      first.WriteInfo();
      WatchToggle(first);
    }
    DrainLog();
  }
  TWFlogger::Printf(0, "nShmConnesso non più SHMSTATE_RUN.  WdcThreadMetodo exit");
}

void PLC::WatchToggle(PLC& first) {
  constexpr std::int64_t longestStillMs = 3000;
  first.ReadState();
  const std::uint8_t present = ReadState().toggle;
  const std::int64_t now = plat::ticks_ms();
  const bool isNewlyLost = first.toggle_.with([&](Toggle& toggle) {
    if (present != toggle.last) {
      toggle = {.last = present, .stillSinceMs = {}};
      return false;
    }
    if (!toggle.stillSinceMs) toggle.stillSinceMs = now;
    return now - *toggle.stillSinceMs >= longestStillMs && !std::exchange(toggle.isLossReported, true);
  });
  // While another error is pending this one is dropped, so the next look raises it again.
  if (isNewlyLost && !TheBus.SetError(ACC_BUS::kindSoftPlc, accPlcLost, number_, nShmConnesso_)) {
    first.toggle_.with([](Toggle& toggle) { toggle.isLossReported = false; });
  }
}

void PLC::DrainLog() {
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
    logArea_.store<std::uint32_t>(offset, 0);
    const std::string_view text(entry.text.begin(), std::ranges::find(entry.text, '\0'));
    TWFlogger::Printf(logChannel_, "%s", plat::utf8_from_any(text).c_str());
  }
}
