#include "simulation/machines/faults.h"

#include <fmt/format.h>

#include <charconv>
#include <optional>
#include <utility>

#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/plain_node.h"
#include "simulation/devices/drives/drive.h"
#include "simulation/devices/drives/inverter.h"
#include "simulation/devices/legacy/motion_unit.h"

namespace sim {

namespace {

/// Returns the number that `text` holds, or nothing when the text holds anything else or the number does not
/// fit. `base` can be given for a whole number only.
template <class T>
[[nodiscard]] std::optional<T> parse(std::string_view text, auto... base) {
  T number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base...);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

/// Reads an error code of the type `Code` from `text`, and calls `give` with this code. `base` is 10 or 16.
/// Returns an empty text, or a complaint when `text` is no such code.
template <class Code>
[[nodiscard]] std::string fail_with(std::string_view text, int base, auto give) {
  const std::optional<Code> code =
      parse<Code>(base == 16 && text.starts_with("0x") ? text.substr(2) : text, base);
  if (!code)
    return fmt::format("This device's error codes are {} numbers of {} bits.",
                       base == 16 ? "hexadecimal" : "decimal", 8 * sizeof(Code));
  give(*code);
  return {};
}

/// Shows an error of a board, or withdraws it when `code` is 0. The temperature board, which calls itself
/// "IO231", tells its errors in its process data, and every other board in an emergency message.
void fail_board(Node& board, std::uint16_t code) {
  constexpr std::uint16_t device_name = 0x1008;
  if (board.value(device_name) == to_bytes("IO231"))
    return dynamic_cast<PlainNode&>(board).set_input("Errors:", code);
  board.raise({.code = code, .error_register = code != 0});
}

/// Blocks the motor with this name, or frees it. An empty name stands for all motors of the unit. Returns an
/// empty text, or a complaint when the unit has no such motor.
[[nodiscard]] std::string jam_unit(MotionUnit& unit, std::string_view motor, bool jammed) {
  using enum MotionUnit::Axis;
  constexpr std::pair<std::string_view, MotionUnit::Axis> axes[] = {{"x", x}, {"y", y}, {"z", z}, {"s", s}};
  const bool means_wiper = motor.empty() || motor == "wiper";
  if (means_wiper) unit.jam_wiper(jammed);
  bool is_known = means_wiper;  // becomes true when the unit has a motor with this name
  for (const auto& [name, axis] : axes) {
    if (!motor.empty() && motor != name) continue;
    unit.jam(axis, jammed);
    is_known = true;
  }
  return is_known ? "" : "Its motors are x, y, z, s and wiper.";
}

}  // namespace

std::string change(const Plant::Value& value, std::string_view text) {
  if (!value.range) return fmt::format("\"{}\" follows from what the devices do.", value.name);
  // A text that is no number leaves this empty. Both conditions below refuse an empty number.
  const std::optional<double> number = parse<double>(text);
  if (std::holds_alternative<bool*>(value.place)) {
    if (number != 0 && number != 1) return fmt::format("\"{}\" is 0 or 1.", value.name);
  } else if (!(number >= value.range->least && number <= value.range->most)) {
    return fmt::format("\"{}\" goes from {} to {} {}.", value.name, value.range->least, value.range->most,
                       value.unit);
  }
  value.set(*number);
  return {};
}

std::string fail(Node& device, std::string_view code) {
  // `to(device)` is a function that takes a code, and lets this device fail with it.
  const auto to = [](auto* failing) { return [failing](auto number) { failing->fail(number); }; };
  if (auto* const board = dynamic_cast<MotorBoard*>(&device))
    return fail_with<std::uint8_t>(code, 10, to(board));
  if (auto* const unit = dynamic_cast<LegacyUnit*>(&device))
    return fail_with<std::uint16_t>(code, 10, to(unit));
  if (auto* const drive = dynamic_cast<Drive*>(&device)) return fail_with<std::uint16_t>(code, 16, to(drive));
  if (auto* const inverter = dynamic_cast<Inverter*>(&device)) {
    return fail_with<std::uint16_t>(code, 16, to(inverter));
  }
  return fail_with<std::uint16_t>(code, 16, [&device](std::uint16_t number) { fail_board(device, number); });
}

std::string fail(Plc& plc, std::string_view code) {
  return fail_with<std::uint8_t>(code, 16, [&plc](std::uint8_t exception) { plc.fail(exception); });
}

std::string jam(Node& device, std::string_view motor, bool jammed) {
  if (auto* const unit = dynamic_cast<MotionUnit*>(&device)) return jam_unit(*unit, motor, jammed);
  if (!motor.empty()) return "Only the motion unit has several motors.";
  if (auto* const drive = dynamic_cast<Drive*>(&device)) {
    drive->jam(jammed);
  } else if (auto* const inverter = dynamic_cast<Inverter*>(&device)) {
    inverter->jam(jammed);
  } else if (auto* const board = dynamic_cast<MotorBoard*>(&device)) {
    board->jam(jammed);
  } else {
    return "This device has no motor.";
  }
  return {};
}

}  // namespace sim
