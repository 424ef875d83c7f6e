#include "pages/diagnostics/drive_header.h"

#include <fmt/format.h>

#include "model/words/machine_state.h"

namespace {

using Status = TWFdrv::Status;

/// Returns the colour of the lamp that shows this state. 0 stands for a dark lamp.
std::uint32_t LampOf(Status::Code code) {
  switch (code) {
    case Status::error:
      return lampRed;
    case Status::warning:
      return lampYellow;
    case Status::ready:
      return lampGreen;
    default:
      return 0;
  }
}

}  // namespace

DriveState AddDriveHeader(PageBuilder& page, std::string_view name, const AxisView& axis, PagePlace place) {
  const Status status = axis.StatusText();
  page.Frame(fmt::format("{} - {}", name, status.text), place, UI_LED_ROUND | LampOf(status.code));
  if (ControlSimulation) return {true, Status::ready};
  return {axis->ready != 0, status.code};
}
