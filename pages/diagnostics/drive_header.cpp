#include "pages/diagnostics/drive_header.h"

#include <fmt/format.h>

#include "model/words/machine_state.h"

namespace {

using Status = TWFdrv::Status;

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

DriveState AddDriveHeader(PageBuilder& page, std::string_view name, const MachineAxis& axis,
                          PagePlace place) {
  const Status status = TWFdrv::GetStatusText(axis.driver.get(), axis.index);
  page.Frame(fmt::format("{} - {}", name, status.text), place, UI_LED_ROUND | LampOf(status.code));
  if (ControlSimulation) return {true, Status::ready};
  return {TWFauto_AxisReady(axis.driver, axis.index), status.code};
}
