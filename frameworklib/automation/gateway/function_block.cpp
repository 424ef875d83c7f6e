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
// Each bound input has one sub-index, which is the same in both objects.
constexpr int inputSourceObject = 0xF101;       // where the input's value comes from
constexpr int inputDestinationObject = 0xF102;  // which input takes this value

constexpr std::size_t longestName = 31;  ///< the most bytes in a block's name; a longer name is cut
constexpr std::size_t maxExpressions = 64;

using enum IOB_FB_VALUE::Direction;
/// Marks a floating-point number in the tables below.
constexpr bool asReal = true;

/// Returns the bits of a floating-point number.
constexpr std::int32_t Bits(float value) {
  return std::bit_cast<std::int32_t>(value);
}

// The four kinds of function block. Each value has its name, its direction and its place
// (IOB_FB_VALUE::half). What a block does with its values and parameters is up to the gateway's firmware.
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
/// The places of some parameters in the table pidParameters, which follows.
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

// Parts of a mapping word, whose layout stands at MappingWord. `usedBit` is always set. `sentBit` is set for
// what is sent to a node or comes out of a block.
constexpr std::uint32_t usedBit = 1u << 31, sentBit = 1u << 30;
constexpr std::uint32_t blockLine = iobBlockLine << 24;

/// Returns the mapping word for a field of process data. This word tells the gateway where the field lies:
///   bits 0 to 9    the place among the line's process data, counted in halves of an object (32 bits each)
///   bits 11 to 15  the field's first bit in this half
///   bits 16 to 21  the field's size in bits
///   bits 24 to 26  the line: the CAN line of a node, or iobBlockLine for all function blocks
///   bit 30         is set for what is sent to a node or comes out of a block
///   bit 31         is always set
[[nodiscard]] std::uint32_t MappingWord(const ACC_IOADDRESS& field) {
  // A node can have 8 process-data objects in each direction. A function block has 4 words in their place.
  // Each object or word has two halves. The place fits into 10 bits up to the highest number that a node or
  // block can have, ACC_IOADDRESS::maxNode.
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
  // This is the number that the block is expected to get on the gateway, where the blocks are created in the
  // order in which they were attached. GetIoAddress needs the number already now. Download replaces it by the
  // one that the gateway has really given. If that is another number, the addresses that were returned before
  // are wrong, and nothing notices it.
  number_ = link->AddBlock(shared_from_this());
}

std::uint32_t IOB_FB::GetIoAddress(std::string_view name) const {
  constexpr int size = 32;
  for (const IOB_FB_VALUE& value : kind_.values) {
    if (!plat::equal_ignoring_case(value.name, name)) continue;
    // An address is made for a field in the process data of a node: it names the line, the node, the
    // process-data object and the place in the object. The address of a block's value has the same form.
    // There the line is iobBlockLine, which stands for all function blocks. The block's number stands for the
    // node, the word for the object, and the half of the word for the field. `sent` tells a result from an
    // input.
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
  // An empty name finds nothing, although a PID controller has parameters without a name.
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

int IOB_FB::AlertWord() const {
  const auto found = std::ranges::find(kind_.values, alert, &IOB_FB_VALUE::direction);
  return found != kind_.values.end() ? found->half / 2 + 1 : 0;
}

bool IOB_FB::Download(IOB204_GATEWAY& gateway) {
  const int number = gateway.CreateBlock(kind_.type);
  // In an address the block's number takes the place of a node's number, so it has the same limit.
  if (number < 1 || number > ACC_IOADDRESS::maxNode) return false;
  number_ = number;
  // The inputs of a new block are 0 on the gateway. So the cycle first sends each input word that is not 0.
  lastSent_ = {};

  // When the gateway refuses one of the following writes, this is only logged, and the block runs all the
  // same.
  for (std::size_t i = 0; i < kind_.parameters.size(); ++i) WriteParameter(static_cast<int>(i));
  // Each binding is sent as two mapping words: the first tells the gateway where the value comes from, the
  // second where it goes. The layout of a mapping word stands at MappingWord. The bindings of the inputs are
  // objects of the block. For those of the results the gateway has a command of its own (MapPdoToPdo).
  int subIndex = 0;
  for (const Binding& binding : inputBindings_) {
    const auto source = ACC_IOADDRESS::Of(binding.address);
    WriteObject(inputSourceObject, ++subIndex, MappingWord(source));
    // The value goes to this block's input at the place `half` (see IOB_FB_VALUE), and has the size of the
    // source.
    WriteObject(inputDestinationObject, subIndex,
                usedBit | blockLine | source.size << 16 | ImageIndex(binding.half));
  }
  for (const Binding& binding : outputBindings_) {
    const auto destination = ACC_IOADDRESS::Of(binding.address);
    // The value comes from this block's result, and has the size of the destination. `sentBit` marks both a
    // block's result and what is sent to a node.
    gateway.MapPdoToPdo(usedBit | sentBit | blockLine | destination.size << 16 | ImageIndex(binding.half),
                        MappingWord(destination) | sentBit);
  }

  // The block's inputs and results are entered in the gateway's list of what it can report. At first the
  // gateway reports only the result word with the alerts, if this kind of block has any. Alerts are results
  // that the gateway reports by itself. SetOutputMode switches the other reports on while a monitor shows the
  // block. MapIn returns 0 when the entry could not be made.
  const int alertWord = AlertWord();
  mappedInputs_ = gateway.MapIn(iobBlockLine, number_, IOB204_GATEWAY::objectsOrInputs,
                                IOB204_GATEWAY::allPdos, {.enabled = false});
  if (mappedInputs_ == 0) return false;
  mappedResults_ =
      gateway.MapIn(iobBlockLine, number_, IOB204_GATEWAY::blockResults,
                    alertWord != 0 ? alertWord : IOB204_GATEWAY::allPdos, {.enabled = alertWord != 0});
  return mappedResults_ != 0;
}

void IOB_FB::SetOutputMode(int period) {
  const auto gateway = gateway_.lock();
  if (gateway == nullptr) return;
  const int alertWord = AlertWord();
  const bool all = period != 0;
  // While no monitor shows the block, the gateway reports only the result word with the alerts. For a block
  // without alerts `alertWord` is 0, and the gateway reports nothing: the entry for the results then stays at
  // `allPdos`, but is switched off.
  gateway->UpdateMapIn(mappedInputs_, IOB204_GATEWAY::allPdos, {.enabled = all, .interval = period});
  gateway->UpdateMapIn(mappedResults_, all || alertWord == 0 ? IOB204_GATEWAY::allPdos : alertWord,
                       {.enabled = all || alertWord != 0, .interval = period});
}

void IOB_FB::TransmitInputs(IOB204_GATEWAY& gateway) {
  for (int word = 0; word < kind_.inputWords; ++word) {
    const auto low = static_cast<std::uint32_t>(inputs_[2 * word].load());
    const auto high = static_cast<std::uint32_t>(inputs_[2 * word + 1].load());
    const std::uint64_t value = std::uint64_t{high} << 32 | low;
    if (value == lastSent_[word]) continue;
    lastSent_[word] = value;
    // The word is sent whole. A half with a binding has the value that the gateway has reported last, and
    // goes back to the gateway even when only this half has changed. This does no harm, because the
    // gateway goes on setting this half by itself (see BindInput).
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
    // A PID controller has parameters without a name, which the monitor leaves out.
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
  // These results are the controller's proportional, integral and derivative shares and its feed-forward. The
  // monitor calls their plain sum "result scaled".
  float sum = 0;
  for (const char* const share : {"p", "i", "d", "f"}) sum += std::bit_cast<float>(valueOf(share));
  display.computed = {
      {"result scaled", Bits(sum), asReal},
      {"value scaled", Bits(scaled(valueOf("value"), valueMul, valueDiv)), asReal},
      {"ffwd scaled", Bits(scaled(valueOf("ffwd"), ffwdMul, ffwdDiv)), asReal},
  };
  // The table of values marks the set point as a floating-point number. The parameter "setp_is_int" can make
  // it a whole number.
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
  // As long as an expression has named no value, its operands get this kind and number. An expression that
  // begins with a value, such as "r1=v1+v2;", never sends them. 3 also stands for 't', but no value has the
  // number 15.
  constexpr std::uint32_t noKind = 3, noNumber = 15;

  // `word` is not cleared between two expressions. So an expression without an operator keeps the operator
  // and the first operand of the expression before.
  std::uint32_t kind = noKind, number = noNumber, real = 0, anyReal = 0, word = 0;
  // Puts `value` into a field of `word` that begins at bit `shift`.
  const auto put = [&](int shift, int bits, std::uint32_t value) {
    const std::uint32_t mask = (1u << bits) - 1;
    word = (word & ~(mask << shift)) | (value & mask) << shift;
  };
  // Puts the operand that was read last into its fields of `word`.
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
