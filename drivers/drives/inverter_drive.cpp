#include "drivers/drives/inverter_drive.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <utility>

#include "frameworklib/automation/bus/bus_errors.h"

InverterDrive::InverterDrive(std::string_view name, int id, std::string_view address,
                             std::uint8_t nodeOptions)
    : FieldDriver(name, id, address, nodeOptions) {
  UseAxis(0);
  // With `cobId` 0 the objects have the CAN identifiers that are usual for their places. With `latestValue`
  // the driver reads the newest values of an object, even if the inverter has sent several since the last
  // cycle.
  for (ACC_IMAGE& image : received_) device->AddRxPDO(&image, /*cobId=*/0, ACC_RXPDO::latestValue);
  for (ACC_IMAGE& image : sent_) device->AddTxPDO(&image);
}

void InverterDrive::Unload() {
  for (ACC_IMAGE& image : sent_) image.Store(0);
}

void InverterDrive::RaiseEmergency() {
  // The code is taken out of `device`, so that the next cycle does not raise the same emergency again.
  const auto [code, errorRegister] = device->emergency.with(
      [](ACC_DEV::Emergency& last) { return std::pair(std::exchange(last.code, 0), last.errorRegister); });
  if (code != 0) SetError(accDeviceFailure, code, errorRegister);
}

void InverterDrive::LogStatus(const char* title, unsigned word, std::span<const BitTexts> texts) {
  if (!Logs(logWords) || std::exchange(loggedStatus_, word) == word) return;
  // LogBits shows only the texts of set bits, but here a clear bit can have a text as well. So the right text
  // for each bit is chosen first, and LogBits gets a word in which all bits are set.
  std::array<std::string_view, 16> chosen;
  for (std::size_t bit = 0; bit < texts.size(); ++bit) {
    chosen[bit] = (word >> bit & 1) != 0 ? texts[bit].set : texts[bit].clear;
  }
  std::array<char, 32> prefix;
  std::snprintf(prefix.data(), prefix.size(), "%s: 0x%X: ", title, word);
  LogBits(logWords, prefix.data(), ~0u, chosen, /*suffix=*/" ");
}

bool InverterDrive::NextJog() {
  const std::optional<Request> next = NextRequest(0);
  if (!next) return false;
  if (next->motion != TWFmotion::jog) {
    Refuse(0, *next);
    return false;
  }
  jog_ = *next;
  return true;
}

bool InverterDrive::IsJogHeld() {
  TakeOver(0, jog_);
  return jog_.on;
}

void InverterDrive::LogJogRequest(int speed) const {
  Log(logProgress, "%s Jog Request Speed=%d", IsForward() ? "Positive" : "Negative", speed);
}

void InverterDrive::EndJog(int code) {
  Log(logProgress, code == 0 ? "Jog Execution done" : "Jog Execution End Timeout!");
  if (code != 0) SetError(code);
  Finish(0, jog_.ticket, code);
}

std::int16_t InverterDrive::SpeedWord(std::int64_t speed) {
  using Limits = std::numeric_limits<std::int16_t>;
  return static_cast<std::int16_t>(std::clamp<std::int64_t>(speed, Limits::min(), Limits::max()));
}
