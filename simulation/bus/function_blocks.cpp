#include "simulation/bus/function_blocks.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/clock.h"

namespace sim {

namespace {

constexpr std::uint16_t parameters = 0xf001;
constexpr std::uint16_t input_sources = 0xf101;
constexpr std::uint16_t input_destinations = 0xf102;
constexpr std::uint16_t expressions = 0xf003;

using Objects = std::map<std::uint16_t, std::array<std::uint32_t, 64>>;

[[nodiscard]] std::int32_t as_integer(std::uint32_t half) {
  return static_cast<std::int32_t>(half);
}
[[nodiscard]] float as_real(std::uint32_t half) {
  return std::bit_cast<float>(half);
}
[[nodiscard]] std::uint32_t to_half(float value) {
  return std::bit_cast<std::uint32_t>(value);
}
/// Numbers beyond the range stop at its ends.
[[nodiscard]] std::uint32_t to_integer_half(double value) {
  if (std::isnan(value)) return 0;
  return static_cast<std::uint32_t>(
      static_cast<std::int32_t>(std::clamp(value, -2147483648.0, 2147483647.0)));
}

/// `value` times parameter `first` divided by the next one.
[[nodiscard]] double scaled(double value, const std::array<std::uint32_t, 64>& parameter, std::size_t first) {
  const std::int32_t divisor = as_integer(parameter[first + 1]);
  return divisor == 0 ? 0 : value * as_integer(parameter[first]) / divisor;
}

}  // namespace

int FunctionBlocks::create(std::int32_t type) {
  if (type < 1 || type > 4 || count() >= max_blocks) return 0;
  Block& block = blocks_.emplace_back();
  block.type = static_cast<Type>(type);
  for (const std::uint16_t index : {parameters, input_sources, input_destinations, expressions}) {
    block.objects[index].fill(0);
  }
  return count();
}

bool FunctionBlocks::write(int number, std::uint16_t index, std::uint8_t sub_index, std::uint32_t value) {
  if (number < 1 || number > count() || sub_index < 1 || sub_index > 64) return false;
  Objects& objects = blocks_[static_cast<std::size_t>(number - 1)].objects;
  const auto object = objects.find(index);
  if (object == objects.end()) return false;
  object->second[sub_index - 1u] = value;
  return true;
}

std::optional<std::uint32_t> FunctionBlocks::read(int number, std::uint16_t index,
                                                  std::uint8_t sub_index) const {
  if (number < 1 || number > count() || sub_index < 1 || sub_index > 64) return std::nullopt;
  const Objects& objects = blocks_[static_cast<std::size_t>(number - 1)].objects;
  const auto object = objects.find(index);
  if (object == objects.end()) return std::nullopt;
  return object->second[sub_index - 1u];
}

void FunctionBlocks::connect(std::uint32_t source, std::uint32_t destination) {
  outputs_.emplace_back(ImageField::from_word(source), ImageField::from_word(destination));
}

void FunctionBlocks::clear() {
  blocks_.clear();
  outputs_.clear();
}

std::vector<ImageObject> FunctionBlocks::write_outputs() {
  std::vector<ImageObject> changed;
  for (const auto& [source, destination] : outputs_) {
    const ImageObject object = ProcessImage::object_of(destination);
    const std::uint64_t before = image_.read(object, true);
    image_.write(destination, image_.read(source));
    if (image_.read(object, true) != before) changed.push_back(object);
  }
  return changed;
}

std::vector<ImageObject> FunctionBlocks::run() {
  for (int number = 1; number <= count(); ++number) {
    Block& block = blocks_[static_cast<std::size_t>(number - 1)];
    const auto& sources = block.objects[input_sources];
    for (std::size_t i = 0; i < sources.size() && sources[i] != 0; ++i) {
      // An input takes the whole half, whatever the size of its source.
      ImageField destination = ImageField::from_word(block.objects[input_destinations][i]);
      destination.bits = 32;
      destination.offset = 0;
      image_.write(destination, image_.read(ImageField::from_word(sources[i])));
    }

    const std::uint32_t* const inputs = image_.block(false, number);
    std::uint32_t* const results = image_.block(true, number);
    switch (block.type) {
      case Type::selector:
        select(inputs, results);
        break;
      case Type::delta:
        subtract(block, inputs, results);
        break;
      case Type::pid:
        control(block, inputs, results);
        break;
      case Type::compute:
        compute(block, inputs, results);
        break;
    }
  }
  return write_outputs();
}

/// Inputs: index, offset, six values. Result: the chosen value plus the offset.
void FunctionBlocks::select(const std::uint32_t* inputs, std::uint32_t* results) {
  results[0] = inputs[0] < 6 ? inputs[2 + inputs[0]] + inputs[1] : 0;
}

/// Inputs: two values, lower and upper threshold, lower and upper clamp. Results: the scaled difference
/// within the clamps; an alert word that tells its place between the thresholds, and the difference that it
/// is about.
void FunctionBlocks::subtract(const Block& block, const std::uint32_t* inputs, std::uint32_t* results) {
  const auto& parameter = block.objects.at(parameters);
  const double difference =
      scaled(as_integer(inputs[0]), parameter, 0) - scaled(as_integer(inputs[1]), parameter, 2);
  const double result = scaled(difference, parameter, 4);
  const double lower = as_integer(inputs[4]);
  const double upper = as_integer(inputs[5]);
  results[0] = to_integer_half(std::max(std::min(result, upper), lower));

  std::uint32_t place = parameter[6];
  if (parameter[9] != 0 && result < as_integer(inputs[2])) place = parameter[7];
  if (parameter[10] != 0 && result > as_integer(inputs[3])) place = parameter[8];
  if (place != results[2]) results[3] = to_integer_half(result);
  results[2] = place;
}

/// Inputs: value, enable, set point, feed-forward, and four gains as real numbers. Results: the sum, then the
/// error and the four shares as real numbers, and the alert.
void FunctionBlocks::control(Block& block, const std::uint32_t* inputs, std::uint32_t* results) {
  const auto& parameter = block.objects.at(parameters);
  const std::int64_t now = plat::ticks_ms();
  if (inputs[1] == 0) {
    block.integral = block.last_error = 0;
    std::fill_n(results, ProcessImage::halves_per_block, 0u);
    return;
  }
  const std::int64_t period = std::max(as_integer(parameter[9]), 1);
  if (now - block.updated_ms < period) return;
  block.updated_ms = now;

  const float set_point = parameter[0] != 0 ? static_cast<float>(as_integer(inputs[2])) : as_real(inputs[2]);
  float error = set_point - static_cast<float>(scaled(as_integer(inputs[0]), parameter, 3));
  if (std::abs(error) <= static_cast<float>(as_integer(parameter[12]))) error = 0;
  const float lowest = as_real(parameter[1]);
  const float highest = as_real(parameter[2]);
  block.integral = std::max(std::min(block.integral + as_real(inputs[5]) * error, highest), lowest);

  const float proportional = as_real(inputs[4]) * error;
  const float derivative = as_real(inputs[6]) * (error - block.last_error);
  const float forward = as_real(inputs[7]) * static_cast<float>(scaled(as_integer(inputs[3]), parameter, 5));
  block.last_error = error;

  const float sum = proportional + block.integral + derivative + forward;
  results[0] = to_integer_half(scaled(sum, parameter, 7));
  results[1] = to_half(error);
  results[2] = to_half(proportional);
  results[3] = to_half(block.integral);
  results[4] = to_half(derivative);
  results[5] = to_half(forward);

  const std::int32_t range = as_integer(parameter[11]);
  const bool outside = range != 0 && std::abs(error) > static_cast<float>(range);
  if (!outside) block.out_of_range_ms = 0;
  if (outside && block.out_of_range_ms == 0) block.out_of_range_ms = now;
  results[6] = outside && now - block.out_of_range_ms >= as_integer(parameter[10]) ? 1 : 0;
}

/// Runs the block's expressions in order: target = first operand, operator, second operand.
void FunctionBlocks::compute(const Block& block, const std::uint32_t* inputs, std::uint32_t* results) {
  enum Bank { input, result, parameter, temporary, banks };
  std::array<std::array<std::uint32_t, 8>, banks> halves{};
  std::copy_n(inputs, 8, halves[input].begin());
  std::copy_n(results, 8, halves[result].begin());
  std::copy_n(block.objects.at(parameters).begin(), 8, halves[parameter].begin());

  const auto half = [&halves](std::uint32_t bank, std::uint32_t number) -> std::uint32_t* {
    return number < 8 ? &halves[bank & 3][number] : nullptr;
  };
  for (const std::uint32_t word : block.objects.at(expressions)) {
    if (word == 0) break;
    std::uint32_t* const target = half(word >> 8, word >> 10 & 15);
    const std::uint32_t* const first = half(word >> 14, word >> 16 & 15);
    const std::uint32_t* const second = half(word >> 20, word >> 22 & 15);
    if (!target) continue;

    const auto number = [word](const std::uint32_t* operand, unsigned real_bit) -> double {
      if (!operand) return 0;
      return (word >> real_bit & 1) != 0 ? as_real(*operand) : as_integer(*operand);
    };
    const double a = number(first, 27);
    const double b = number(second, 28);
    const auto bits_a = static_cast<std::int32_t>(to_integer_half(a));
    const auto bits_b = static_cast<std::int32_t>(to_integer_half(b));
    double value = b;
    switch (static_cast<char>(word & 0xff)) {
      case '+':
        value = a + b;
        break;
      case '-':
        value = a - b;
        break;
      case '*':
        value = a * b;
        break;
      case '/':
        value = b == 0 ? 0 : a / b;
        break;
      case '%':
        value = b == 0 ? 0 : std::fmod(a, b);
        break;
      case '<':
        value = a < b;
        break;
      case '>':
        value = a > b;
        break;
      case '&':
        value = bits_a & bits_b;
        break;
      case '|':
        value = bits_a | bits_b;
        break;
      case '^':
        value = bits_a ^ bits_b;
        break;
      default:
        break;
    }
    *target = (word >> 26 & 1) != 0 ? to_half(static_cast<float>(value)) : to_integer_half(value);
  }
  std::ranges::copy(halves[result], results);
}

}  // namespace sim
