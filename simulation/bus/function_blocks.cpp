#include "simulation/bus/function_blocks.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/clock.h"

namespace sim {

namespace {

// The objects by which the machine's program sets up a block. The block copies each of its inputs from
// another place of the process image. Entry k of `input_sources` names that place, and entry k of
// `input_destinations` names the input. Both are mapping words: numbers that name a place in the process
// image, see ImageField::from_word().
constexpr std::uint16_t parameters = 0xf001;
constexpr std::uint16_t input_sources = 0xf101;
constexpr std::uint16_t input_destinations = 0xf102;
constexpr std::uint16_t expressions = 0xf003;

using Objects = std::map<std::uint16_t, std::array<std::uint32_t, 64>>;

// Inputs, results and parameters are 32 bits long. Such a value is called a half, because the process image
// consists of words of 64 bits. Each half holds an integer or a real number.
[[nodiscard]] std::int32_t as_integer(std::uint32_t half) {
  return static_cast<std::int32_t>(half);
}
[[nodiscard]] float as_real(std::uint32_t half) {
  return std::bit_cast<float>(half);
}
[[nodiscard]] std::uint32_t to_half(float value) {
  return std::bit_cast<std::uint32_t>(value);
}
/// Returns the integer part of `value`. Numbers beyond the range of 32 bits become the smallest or the
/// largest number of that range.
[[nodiscard]] std::uint32_t to_integer_half(double value) {
  if (std::isnan(value)) return 0;
  return static_cast<std::uint32_t>(
      static_cast<std::int32_t>(std::clamp(value, -2147483648.0, 2147483647.0)));
}

/// Returns `value` times the parameter number `first`, divided by the parameter after it. Returns 0 when
/// the divisor is 0.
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
  // Only the objects that really change are returned, because each of them is sent to its node.
  for (const auto& [source, destination] : outputs_) {
    const ImageObject object = ProcessImage::object_of(destination);
    const std::uint64_t before = image_.read(object, /*output=*/true);
    image_.write(destination, image_.read(source));
    if (image_.read(object, /*output=*/true) != before) changed.push_back(object);
  }
  return changed;
}

std::vector<ImageObject> FunctionBlocks::run() {
  for (int number = 1; number <= count(); ++number) {
    Block& block = blocks_[static_cast<std::size_t>(number - 1)];
    const auto& sources = block.objects[input_sources];
    // The list of inputs ends with the first source that is 0.
    for (std::size_t i = 0; i < sources.size() && sources[i] != 0; ++i) {
      // The mapping word of the destination also names a size and a first bit. They don't count, because an
      // input always takes all 32 bits of its place.
      ImageField destination = ImageField::from_word(block.objects[input_destinations][i]);
      destination.bits = 32;
      destination.offset = 0;
      image_.write(destination, image_.read(ImageField::from_word(sources[i])));
    }

    const std::uint32_t* const inputs = image_.block(/*output=*/false, number);
    std::uint32_t* const results = image_.block(/*output=*/true, number);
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

/// Chooses one of six values by its index, and adds an offset. The result is 0 when the index is too large.
void FunctionBlocks::select(const std::uint32_t* inputs, std::uint32_t* results) {
  enum Input : std::size_t { index, offset, first_value };
  results[0] = inputs[index] < 6 ? inputs[first_value + inputs[index]] + inputs[offset] : 0;
}

/// Computes the difference of two values. The two values and the difference are scaled: each is multiplied by
/// one parameter and divided by the next. The first result is the difference, kept within two limits, the
/// clamps. An alert tells whether the difference lies below, between or above two thresholds. Inputs and
/// results are integers, each in one half of a 64-bit word.
void FunctionBlocks::subtract(const Block& block, const std::uint32_t* inputs, std::uint32_t* results) {
  enum Input : std::size_t { value1, value2, min_threshold, max_threshold, min_clamp, max_clamp };
  enum Parameter : std::size_t {
    value1_scale = 0,
    value2_scale = 2,
    result_scale = 4,
    in_range = 6,
    below_min,
    above_max,
    checks_min_threshold,
    checks_max_threshold
  };
  enum Result : std::size_t { clamped = 0, alert = 2, alert_difference = 3 };  // result 1 is not used

  const auto& parameter = block.objects.at(parameters);
  const double difference = scaled(as_integer(inputs[value1]), parameter, value1_scale) -
                            scaled(as_integer(inputs[value2]), parameter, value2_scale);
  const double result = scaled(difference, parameter, result_scale);
  const double lower = as_integer(inputs[min_clamp]);
  const double upper = as_integer(inputs[max_clamp]);
  results[clamped] = to_integer_half(std::max(std::min(result, upper), lower));

  // Three parameters hold the numbers by which the alert tells where the difference lies.
  std::uint32_t place = parameter[in_range];
  if (parameter[checks_min_threshold] != 0 && result < as_integer(inputs[min_threshold]))
    place = parameter[below_min];
  if (parameter[checks_max_threshold] != 0 && result > as_integer(inputs[max_threshold]))
    place = parameter[above_max];
  // `alert_difference` keeps the difference at which the alert has changed last.
  if (place != results[alert]) results[alert_difference] = to_integer_half(result);
  results[alert] = place;
}

/// Computes a PID controller with feed-forward. The gains, the error and the four shares of the sum are real
/// numbers. An alert tells when the error has been too large for some time.
void FunctionBlocks::control(Block& block, const std::uint32_t* inputs, std::uint32_t* results) {
  enum Input : std::size_t { value, enable, set_point_value, feed_forward, kp, ki, kd, kff };
  enum Parameter : std::size_t {
    set_point_is_integer = 0,
    min_integral = 1,
    max_integral = 2,
    value_scale = 3,
    feed_forward_scale = 5,
    result_scale = 7,
    period_ms = 9,
    alert_delay_ms = 10,
    largest_error = 11,  // 0: no error is too large
    dead_band = 12
  };

  const auto& parameter = block.objects.at(parameters);
  const std::int64_t now = plat::ticks_ms();
  if (inputs[enable] == 0) {
    block.integral = block.last_error = 0;
    std::fill_n(results, ProcessImage::halves_per_block, 0u);
    return;
  }
  const std::int64_t period = std::max(as_integer(parameter[period_ms]), 1);
  // The controller computes once in each period. Until the next period begins, the results stay as they are.
  if (now - block.updated_ms < period) return;
  block.updated_ms = now;

  const float set_point = parameter[set_point_is_integer] != 0
                              ? static_cast<float>(as_integer(inputs[set_point_value]))
                              : as_real(inputs[set_point_value]);
  float error = set_point - static_cast<float>(scaled(as_integer(inputs[value]), parameter, value_scale));
  if (std::abs(error) <= static_cast<float>(as_integer(parameter[dead_band]))) error = 0;
  const float lowest = as_real(parameter[min_integral]);
  const float highest = as_real(parameter[max_integral]);
  block.integral = std::max(std::min(block.integral + as_real(inputs[ki]) * error, highest), lowest);

  const float proportional = as_real(inputs[kp]) * error;
  const float derivative = as_real(inputs[kd]) * (error - block.last_error);
  const float forward = as_real(inputs[kff]) * static_cast<float>(scaled(as_integer(inputs[feed_forward]),
                                                                         parameter, feed_forward_scale));
  block.last_error = error;

  const float sum = proportional + block.integral + derivative + forward;
  results[0] = to_integer_half(scaled(sum, parameter, result_scale));
  results[1] = to_half(error);
  results[2] = to_half(proportional);
  results[3] = to_half(block.integral);
  results[4] = to_half(derivative);
  results[5] = to_half(forward);

  const std::int32_t range = as_integer(parameter[largest_error]);
  const bool outside = range != 0 && std::abs(error) > static_cast<float>(range);
  if (!outside) block.out_of_range_ms = 0;
  if (outside && block.out_of_range_ms == 0) block.out_of_range_ms = now;
  const bool alerts = outside && now - block.out_of_range_ms >= as_integer(parameter[alert_delay_ms]);
  results[6] = alerts ? 1 : 0;
}

/// Runs the block's expressions in order. Each has the form `target = first operator second`. An operand is
/// an input, a result, a parameter or a temporary value, 8 of each. Temporary values begin with 0 in each
/// pass.
void FunctionBlocks::compute(const Block& block, const std::uint32_t* inputs, std::uint32_t* results) {
  // The numbers of these banks are those in the expressions.
  enum Bank { input, result, parameter, temporary, banks };
  std::array<std::array<std::uint32_t, 8>, banks> halves{};
  std::copy_n(inputs, 8, halves[input].begin());
  std::copy_n(results, 8, halves[result].begin());
  std::copy_n(block.objects.at(parameters).begin(), 8, halves[parameter].begin());

  // Returns null for a number from 8 on, which stands for an operand that the expression does not have.
  const auto half = [&halves](std::uint32_t bank, std::uint32_t number) -> std::uint32_t* {
    return number < 8 ? &halves[bank & 3][number] : nullptr;
  };
  // An expression is a number of 32 bits. The operator's character is in its lowest 8 bits. Target,
  // first and second operand begin at the bits 8, 14 and 20, each with its bank in 2 bits and its number
  // in 4. The bits 26 to 28 are set for those of the three that are real numbers, and not integers.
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
    // Without an operator that is known here, the target gets the second operand.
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
