#include "frameworklib/automation/gateway/function_block.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/io_address.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/core/log/logger.h"
#include "platform/number.h"
#include "platform/text.h"

namespace {

// The objects of a block on the gateway. Their sub-indexes count from 1.
constexpr int parameterObject = 0xF001;
constexpr int expressionObject = 0xF003;
constexpr int inputSourceObject = 0xF101;       // where a bound input comes from
constexpr int inputDestinationObject = 0xF102;  // which input takes what comes from there

constexpr std::size_t longestName = 31;
constexpr std::size_t maxExpressions = 64;

using enum IOB_FB_VALUE::Direction;
/// Marks a floating-point number in the tables below.
constexpr bool asReal = true;

/// Returns the bits of a floating-point number.
constexpr std::int32_t Bits(float value) {
  return std::bit_cast<std::int32_t>(value);
}

// The four kinds of function block. Each value has its name, its direction and its half.
constexpr IOB_FB_VALUE selectorValues[] = {
    {"index", input, 0},    {"offset", input, 1},   {"value[0]", input, 2},
    {"value[1]", input, 3}, {"value[2]", input, 4}, {"value[3]", input, 5},
    {"value[4]", input, 6}, {"value[5]", input, 7}, {"result", result, 0},
};
constexpr IOB_FB_KIND selector = {.type = 1, .inputWords = 4, .values = selectorValues, .parameters = {}};

constexpr IOB_FB_VALUE deltaValues[] = {
    {"value1", input, 0},        {"value2", input, 1},    {"min_threshold", input, 2},
    {"max_threshold", input, 3}, {"min_clamp", input, 4}, {"max_clamp", input, 5},
    {"result", result, 0},       {"alert", alert, 2},     {"alert_delta", alert, 3},
};
constexpr IOB_FB_PARAMETER deltaParameters[] = {
    {"value1_mul", 1}, {"value1_div", 1}, {"value2_mul", 1},    {"value2_div", 1},
    {"result_mul", 1}, {"result_div", 1}, {"IN_RANGE", 0},      {"BELOW_MIN", -1},
    {"ABOVE_MAX", 1},  {"check_min_th."}, {"check_max_th.", 0},
};
constexpr IOB_FB_KIND delta = {
    .type = 2, .inputWords = 3, .values = deltaValues, .parameters = deltaParameters};

constexpr IOB_FB_VALUE pidValues[] = {
    {"value", input, 0},          {"enable", input, 1},      {"set_point", input, 2, asReal},
    {"ffwd", input, 3},           {"kp", input, 4, asReal},  {"ki", input, 5, asReal},
    {"kd", input, 6, asReal},     {"kff", input, 7, asReal}, {"result", result, 0},
    {"error", result, 1, asReal}, {"p", result, 2, asReal},  {"i", result, 3, asReal},
    {"d", result, 4, asReal},     {"f", result, 5, asReal},  {"alert", alert, 6},
};
/// Places in pidParameters.
enum PidParameter { setPointIsInt = 0, valueMul = 3, valueDiv = 4, ffwdMul = 5, ffwdDiv = 6 };
constexpr IOB_FB_PARAMETER pidParameters[] = {
    {"setp_is_int"},
    {"min_i", Bits(-100), asReal},
    {"max_i", Bits(100), asReal},
    {"value_mul", 1},
    {"value_div", 1},
    {"ffwd_mul", 1},
    {"ffwd_div", 1},
    {"result_mul", 1},
    {"result_div", 1},
    {"update_timer", 1},
    {"check_timeout"},
    {"check_range"},
    {"dead_band"},
    // The gateway also gets two parameters that have no name.
    {"", 1},
    {"", 1},
};
constexpr IOB_FB_KIND pid = {.type = 3, .inputWords = 4, .values = pidValues, .parameters = pidParameters};

constexpr IOB_FB_VALUE computeValues[] = {
    {"v1", input, 0},  {"v2", input, 1},  {"v3", input, 2},  {"v4", input, 3},
    {"v5", input, 4},  {"v6", input, 5},  {"v7", input, 6},  {"v8", input, 7},
    {"r1", result, 0}, {"r2", result, 1}, {"r3", result, 2}, {"r4", result, 3},
    {"r5", result, 4}, {"r6", result, 5}, {"r7", result, 6}, {"r8", result, 7},
};
constexpr IOB_FB_PARAMETER computeParameters[] = {{"p1"}, {"p2"}, {"p3"}, {"p4"},
                                                  {"p5"}, {"p6"}, {"p7"}, {"p8"}};
constexpr IOB_FB_KIND computation = {
    .type = 4, .inputWords = 4, .values = computeValues, .parameters = computeParameters};

// A mapping word tells the gateway where a value lies in its process data:
//   bits 0 to 9    the place on the line, counted in halves of 32 bits
//   bits 11 to 15  the value's first bit in this half
//   bits 16 to 21  the value's size in bits
//   bits 24 to 26  the line
//   bit 30         is set for what is sent to a node or comes out of a block
//   bit 31         is always set
constexpr std::uint32_t usedBit = 1u << 31, sentBit = 1u << 30;
constexpr std::uint32_t blockLine = iobBlockLine << 24;

/// Returns the mapping word for a field of process data.
[[nodiscard]] std::uint32_t MappingWord(const ACC_IOADDRESS& field) {
  const int pdosPerNode = field.line == iobBlockLine ? 4 : 8;
  const int index = ((field.node - 1) * pdosPerNode + field.pdo) * 2 + field.offset / 32;
  return (index & 0x3FF) | field.offset % 32 << 11 | field.size << 16 | field.line << 24 |
         (field.sent ? sentBit : 0) | usedBit;
}

}  // namespace

IOB_FB::IOB_FB(const IOB_FB_KIND& kind) : kind_(kind) {
  for (std::size_t i = 0; i < kind.parameters.size(); ++i) parameters_[i] = kind.parameters[i].value;
}

void IOB_FB::Attach(int gateway, std::string_view name) {
  const auto link = TheBus.Gateway(gateway);
  name_ = plat::cut(name, longestName);
  if (link == nullptr) {
    TWFlogger::Printf(TheBus.LogChannel(), "%s: there is no gateway %d", name_.c_str(), gateway);
    return;
  }
  gateway_ = link;
  // This number holds until the gateway gives the block a number of its own.
  number_ = link->AddBlock(shared_from_this());
}

std::uint32_t IOB_FB::GetIoAddress(std::string_view name) const {
  constexpr int size = 32;
  for (const IOB_FB_VALUE& value : kind_.values) {
    if (!plat::equal_ignoring_case(value.name, name)) continue;
    const int word = value.half / 2, offset = value.half % 2 * size;
    const ACC_IOADDRESS address{.sent = value.direction == result,
                                .line = iobBlockLine,
                                .node = number_,
                                .pdo = word,
                                .offset = offset,
                                .size = size};
    return address.Packed();
  }
  return 0;
}

void IOB_FB::BindInput(std::string_view name, std::uint32_t source) {
  for (const IOB_FB_VALUE& value : kind_.values) {
    if (value.direction != input || !plat::equal_ignoring_case(value.name, name)) continue;
    isBound_[value.half] = true;
    inputBindings_.push_back({value.half, source});
  }
}

void IOB_FB::BindOutput(std::uint32_t destination, std::string_view name) {
  for (const IOB_FB_VALUE& value : kind_.values) {
    if (value.direction == input || !plat::equal_ignoring_case(value.name, name)) continue;
    outputBindings_.push_back({value.half, destination});
  }
}

IOB_FB::Word* IOB_FB::Find(std::string_view name) {
  for (const IOB_FB_VALUE& value : kind_.values) {
    if (!plat::equal_ignoring_case(value.name, name)) continue;
    return value.direction == input ? &inputs_[value.half] : &results_[value.half];
  }
  for (std::size_t i = 0; i < kind_.parameters.size(); ++i) {
    if (!name.empty() && plat::equal_ignoring_case(kind_.parameters[i].name, name)) return &parameters_[i];
  }
  return nullptr;
}

bool IOB_FB::WriteParameter(int index) {
  if (index < 0 || static_cast<std::size_t>(index) >= kind_.parameters.size()) return false;
  return WriteObject(parameterObject, index + 1, static_cast<std::uint32_t>(parameters_[index].load()));
}

bool IOB_FB::WriteObject(int index, int subIndex, std::uint32_t value) {
  const auto gateway = gateway_.lock();
  if (gateway == nullptr) return false;
  const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
  return gateway->WriteSdo(iobBlockLine, number_, index, subIndex, bytes);
}

std::uint32_t IOB_FB::ImageIndex(int half) const {
  return static_cast<std::uint32_t>((number_ - 1) * halves + half);
}

int IOB_FB::AlertSlot() const {
  const auto found = std::ranges::find(kind_.values, alert, &IOB_FB_VALUE::direction);
  return found != kind_.values.end() ? found->half / 2 + 1 : 0;
}

bool IOB_FB::Download(IOB204_GATEWAY& gateway) {
  const int number = gateway.CreateBlock(kind_.type);
  if (number < 1 || number > ACC_IOADDRESS::maxNode) return false;
  number_ = number;
  // The inputs of a new block are 0 on the gateway.
  lastSent_ = {};

  // When the gateway refuses one of the following writes, this is only logged, and the block runs all the
  // same.
  for (std::size_t i = 0; i < kind_.parameters.size(); ++i) WriteParameter(static_cast<int>(i));
  int subIndex = 0;
  for (const Binding& binding : inputBindings_) {
    const auto source = ACC_IOADDRESS::Of(binding.address);
    WriteObject(inputSourceObject, ++subIndex, MappingWord(source));
    // This is the mapping word of the input itself. Its size is that of the source.
    WriteObject(inputDestinationObject, subIndex,
                usedBit | blockLine | source.size << 16 | ImageIndex(binding.half));
  }
  for (const Binding& binding : outputBindings_) {
    const auto destination = ACC_IOADDRESS::Of(binding.address);
    gateway.MapPdoToPdo(usedBit | sentBit | blockLine | destination.size << 16 | ImageIndex(binding.half),
                        MappingWord(destination) | sentBit);
  }

  // In normal operation the gateway reports only alerts. Inputs and other results are mapped as well, so that
  // SetOutputMode can switch them on.
  const int alerts = AlertSlot();
  mappedInputs_ = gateway.MapIn(iobBlockLine, number_, IOB204_GATEWAY::objectsOrInputs,
                                IOB204_GATEWAY::allPdos, {.enabled = false});
  if (mappedInputs_ == 0) return false;
  mappedResults_ = gateway.MapIn(iobBlockLine, number_, IOB204_GATEWAY::blockResults,
                                 alerts != 0 ? alerts : IOB204_GATEWAY::allPdos, {.enabled = alerts != 0});
  return mappedResults_ != 0;
}

void IOB_FB::SetOutputMode(int period) {
  const auto gateway = gateway_.lock();
  if (gateway == nullptr) return;
  const int alerts = AlertSlot();
  const bool all = period != 0;
  gateway->UpdateMapIn(mappedInputs_, IOB204_GATEWAY::allPdos, {.enabled = all, .interval = period});
  gateway->UpdateMapIn(mappedResults_, all || alerts == 0 ? IOB204_GATEWAY::allPdos : alerts,
                       {.enabled = all || alerts != 0, .interval = period});
}

void IOB_FB::TransmitInputs(IOB204_GATEWAY& gateway) {
  for (int word = 0; word < kind_.inputWords; ++word) {
    const auto low = static_cast<std::uint32_t>(inputs_[2 * word].load());
    const auto high = static_cast<std::uint32_t>(inputs_[2 * word + 1].load());
    const std::uint64_t value = std::uint64_t{high} << 32 | low;
    if (value == lastSent_[word]) continue;
    lastSent_[word] = value;
    gateway.AddPdo(iobBlockLine, number_, word + 1, value);
    TheBus.counters.txMessages.fetch_add(1);
  }
}

void IOB_FB::TakeWord(IOB_FB_VALUE::Direction direction, int slot, std::uint64_t value) {
  if (slot < 1 || slot > words) return;
  for (int half = 2 * (slot - 1); half < 2 * slot; ++half) {
    const auto part = static_cast<std::int32_t>(value);
    value >>= 32;
    if (direction != input) {
      results_[half] = part;
    } else if (isBound_[half]) {
      inputs_[half] = part;
    }
  }
}

IOB_FB::Display IOB_FB::UpdateDisplay() const {
  Display display;
  for (const IOB_FB_VALUE& value : kind_.values) {
    const auto& words = value.direction == input ? inputs_ : results_;
    display.values.push_back({value.name, words[value.half], value.isReal});
  }
  for (std::size_t i = 0; i < kind_.parameters.size(); ++i) {
    const IOB_FB_PARAMETER& parameter = kind_.parameters[i];
    if (*parameter.name == '\0') continue;
    display.parameters.push_back({parameter.name, parameters_[i], parameter.isReal});
  }
  return display;
}

IOB_FB_SELECTOR::IOB_FB_SELECTOR() : IOB_FB(selector) {}

IOB_FB_DELTA::IOB_FB_DELTA() : IOB_FB(delta) {
  // A new block does not limit its result.
  *Find("min_clamp") = std::numeric_limits<std::int32_t>::min();
  *Find("max_clamp") = std::numeric_limits<std::int32_t>::max();
}

IOB_FB_PID::IOB_FB_PID() : IOB_FB(pid) {}

void IOB_FB_PID::SetSetPoint(double value) {
  const bool isInt = parameters_[setPointIsInt] != 0;
  *Find("set_point") = isInt ? plat::clamp_to_integer<std::int32_t>(value) : Bits(static_cast<float>(value));
}

IOB_FB::Display IOB_FB_PID::UpdateDisplay() const {
  Display display = IOB_FB::UpdateDisplay();
  const auto valueOf = [&](std::string_view name) {
    return std::ranges::find(display.values, name, &Shown::name)->value;
  };
  // Returns `value` times the parameter `mul`, divided by the parameter `div`.
  const auto scaled = [&](std::int32_t value, PidParameter mul, PidParameter div) {
    const std::int32_t divisor = parameters_[div];
    return divisor != 0 ? static_cast<float>(1.0 * parameters_[mul] * value / divisor) : 0;
  };
  float sum = 0;
  for (const char* const share : {"p", "i", "d", "f"}) sum += std::bit_cast<float>(valueOf(share));
  display.computed = {
      {"result scaled", Bits(sum), asReal},
      {"value scaled", Bits(scaled(valueOf("value"), valueMul, valueDiv)), asReal},
      {"ffwd scaled", Bits(scaled(valueOf("ffwd"), ffwdMul, ffwdDiv)), asReal},
  };
  std::ranges::find(display.values, "set_point", &Shown::name)->isReal = parameters_[setPointIsInt] == 0;
  return display;
}

IOB_FB_COMPUTE::IOB_FB_COMPUTE() : IOB_FB(computation) {}

void IOB_FB_COMPUTE::AddExpressions(std::string_view text) {
  // An expression becomes one word. Its target and its two operands have three fields each, given here by
  // their first bits: the kind of value ('v', 'r', 'p' or 't'), its number, and whether it is a
  // floating-point number. The operator has bits 0 to 7.
  struct Fields {
    int kind, number, real;
  };
  constexpr Fields target = {8, 10, 26}, first = {14, 16, 27}, second = {20, 22, 28};
  constexpr int anyRealBit = 29;  // is set as soon as `text` has had an 'f'
  constexpr std::string_view kinds = "vrpt", operators = "%&*+-/<>^|";
  constexpr std::uint32_t noKind = 3, noNumber = 15;

  // `word` is not cleared between two expressions. So an expression without an operator keeps the operator
  // and the first operand of the one before.
  std::uint32_t kind = noKind, number = noNumber, real = 0, anyReal = 0, word = 0;
  // Puts `value` into a field of `word` that begins at bit `shift`.
  const auto put = [&](int shift, int bits, std::uint32_t value) {
    const std::uint32_t mask = (1u << bits) - 1;
    word = (word & ~(mask << shift)) | (value & mask) << shift;
  };
  const auto putOperand = [&](const Fields& fields) {
    put(fields.kind, 2, kind);
    put(fields.number, 4, number);
    put(fields.real, 1, real);
  };
  for (const char c : text) {
    if (const auto found = kinds.find(c); found != std::string_view::npos) {
      kind = static_cast<std::uint32_t>(found);
    } else if (c >= '1' && c <= '8') {
      number = static_cast<std::uint32_t>(c - '1');
    } else if (c == 'f') {
      real = anyReal = 1;
    } else if (c == '=') {
      putOperand(target);
    } else if (operators.find(c) != std::string_view::npos) {
      put(0, 8, static_cast<std::uint32_t>(c));
      putOperand(first);
    } else if (c == ';') {
      putOperand(second);
      put(anyRealBit, 1, anyReal);
      if (expressions_.size() == maxExpressions) {
        TWFlogger::Printf(TheBus.LogChannel(), "%s: no room for more expressions", Name().c_str());
        return;
      }
      expressions_.push_back(word);
      kind = noKind;
      number = noNumber;
      real = 0;
    }
  }
}

bool IOB_FB_COMPUTE::Download(IOB204_GATEWAY& gateway) {
  if (!IOB_FB::Download(gateway)) return false;
  int subIndex = 0;
  for (const std::uint32_t word : expressions_) WriteObject(expressionObject, ++subIndex, word);
  return true;
}
