// A driver's errors, and what the operator is told of the driver's state.

#include "frameworklib/automation/driver/driver_errors.h"

#include <algorithm>

#include "frameworklib/automation/automation.h"
#include "platform/text.h"

namespace {

/// Returns the driver's answer to the question infoErrorMessage or infoWarningMessage. Returns an empty text
/// when the driver has no answer or is missing (null).
std::string Message(TWFdrv* driver, std::string_view question, int axis) {
  constexpr std::size_t longestMessage = 127;  // in bytes
  TWFanswer answer;
  if (driver == nullptr || !driver->GetInfo(question, {axis}, answer) || answer.empty()) return {};
  // If the answer is not a text, the log says so. With About the log's line also names the question.
  return std::string(plat::cut(answer.About(question).Text(0).value_or(""), longestMessage));
}

/// Returns what the device says of its fault, because the text of errorDriverFault alone tells little. The
/// result begins with '|', which begins a new line in the error's message. Returns an empty text for all
/// other errors.
std::string DetailOf(TWFdrv& driver, int axis, int code) {
  const std::string detail = code == errorDriverFault ? Message(&driver, infoErrorMessage, axis) : "";
  return detail.empty() ? detail : '|' + detail;
}

}  // namespace

void TWFdrv::RegisterError3(int code, int sub1, int sub2, int sub3, std::string_view text, unsigned flags) {
  ERR_RegisterText(this, errorNoAxis, code, sub1, sub2, sub3, text, flags);
}

void TWFdrv::RegisterErrors(std::string_view generalText, std::span<const TWFerrorRow> table) {
  RegisterError(errorDriver, generalText, 0);
  for (const TWFerrorRow& row : table) RegisterError1(errorDriver, row.subCode, row.text, row.flags);
}

std::string_view TWFdrv_TableText(std::span<const TWFerrorRow> table, int subCode) {
  constexpr std::string_view unit = "$u|";
  const auto row = std::ranges::find(table, subCode, &TWFerrorRow::subCode);
  if (row == table.end()) return {};
  return row->text.substr(row->text.starts_with(unit) ? unit.size() : 0);
}

void TWFdrv::StoreError(int axis, int code) {
  RequestsOf(axis).StoreError(code);
}

bool TWFdrv::SetAxisError(int axis, int code, int sub1, int sub2, int sub3) {
  StoreError(axis, code);
  return TWFauto_RaiseDriverError(*this, axis, code, sub1, sub2, sub3, DetailOf(*this, axis, code));
}

bool TWFdrv::SetError(int code, int sub1, int sub2, int sub3) {
  StoreError(0, code);
  return TWFauto_RaiseDriverError(*this, errorNoAxis, code, sub1, sub2, sub3, DetailOf(*this, 0, code));
}

void TWFdrv::RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text) {
  TWFauto_RaiseDriverError(*this, errorNoAxis, code, sub1, sub2, sub3, text);
}

TWFdrv::Status TWFdrv::GetStatusText(TWFdrv* driver, int axis) {
  constexpr std::size_t longestText = 79;  // The most bytes of a status text. A longer one is cut.
  if (driver == nullptr || driver->stage_ == Stage::over) return {Status::offline, "Offline"};
  if (const std::string text = Message(driver, infoErrorMessage, axis); !text.empty()) {
    return {Status::error, std::string(plat::cut("Error: " + text, longestText))};
  }
  if (const std::string text = Message(driver, infoWarningMessage, axis); !text.empty()) {
    return {Status::warning, std::string(plat::cut("Warning: " + text, longestText))};
  }
  if (driver->axes[axis].ready != 0) return {Status::ready, "Ready"};
  return {Status::notReady, "Not ready!"};
}

std::string TWFdrv_ErrorText(TWFdrv* driver, int axis) {
  return Message(driver, infoErrorMessage, axis);
}

std::string TWFdrv_WarningText(TWFdrv* driver, int axis) {
  return Message(driver, infoWarningMessage, axis);
}
