#include "drivers/boards/iob112.h"

#include <fmt/format.h>

#include <algorithm>

#include "drivers/boards/number_pair.h"
#include "platform/clock.h"

namespace {

constexpr int digitalChannels = 16, analogChannels = 4;

/// A type of module: the number in its name, its kind, and what the monitors call it.
struct Type {
  int number;
  IOB112::Kind kind;
  const char* title;
};
constexpr Type types[] = {
    {105, IOB112::digitalOutputs, "Digital out"},
    {106, IOB112::digitalInputs, "Digital in"},
    {107, IOB112::mixed, "Mixed in/out"},
    {131, IOB112::analog, "Analog in/out"},
};

/// The CAN identifiers of each position's process data, without the node's number: `receivedCobIds` for what
/// the program receives, and `sentCobIds` for what it sends.
constexpr int receivedCobIds[] = {0x180, 0x280, 0x380, 0x480, 0x680, 0x1C0, 0x2C0, 0x3C0};
constexpr int sentCobIds[] = {0x200, 0x300, 0x400, 0x500, 0x780, 0x240, 0x340, 0x440};

/// With an empty `deviceName` the start does not check the name that the board tells. A gateway knows this
/// board by a code with a byte for each position, into which the constructor puts the kind of the module.
constexpr IobBoard::Model model{.letters = "IOB112", .deviceName = "", .code = IOB112::none};

}  // namespace

std::shared_ptr<IOB112> IOB112::Create(std::string_view name, int id, std::string_view address,
                                       std::string_view modules) {
  return std::make_shared<IOB112>(name, id, address, modules);
}

IOB112::IOB112(std::string_view name, int id, std::string_view address, std::string_view modules)
    : IobBoard(model, name, id, address) {
  ReadModuleList(modules);
  // Each position gets a process-data object in each direction, even if the list names no module for it. So
  // the number of an object is always the position of its module. With `latestValue` the cycle sees only the
  // newest value of an object, and not each one that has arrived. A gateway is told the kinds of the modules
  // by `boardCode`.
  for (int i = 0; i < positions; ++i) {
    (*device->boardCode)[i] = modules_[i].kind;
    device->AddRxPDO(&modules_[i].inputs, receivedCobIds[i], ACC_RXPDO::latestValue);
    device->AddTxPDO(&modules_[i].outputs, sentCobIds[i]);
    Describe(i + 1);
  }
}

void IOB112::ReadModuleList(std::string_view list) {
  // Each entry, such as "1:106,", has six characters with the separator behind it.
  constexpr std::size_t entryLength = 6;
  for (std::size_t begin = 0; begin < std::min(list.size(), positions * entryLength); begin += entryLength) {
    const auto [position, number] = ReadNumberPair(list.substr(begin), ':');
    // An entry of another form ends the list. Where there is a second number, there is a first one too.
    if (!number) return;
    const auto type = std::ranges::find(types, *number, &Type::number);
    if (type == std::end(types) || !HasPlaceFor("module", *position, positions)) continue;
    modules_[*position - 1].kind = type->kind;
  }
}

void IOB112::Describe(int position) {
  Module& module = modules_[position - 1];
  const auto type = std::ranges::find(types, module.kind, &Type::kind);
  if (type == std::end(types)) return;
  AddIoTable({{TWFio::title, fmt::format("{} IOB{}:{}", type->title, type->number, position)}});

  // Lets variables be bound to `count` channels of the module, which begin at `bit` of its image.
  const auto offer = [&](ChannelKind kind, int count, int bit = 0) {
    const bool isInput = kind == digitalIn || kind == analogIn;
    OfferChannels(kind, isInput ? module.inputs : module.outputs,
                  {.count = count, .bit = bit, .module = position});
  };
  // Lets the monitors show the fields of one process-data object. Each field has a name such as "D.IN:1:7",
  // with the module's position and the number of the channel.
  const auto show = [&](io::Row pdo, int count, int bits, std::string_view kind) {
    const std::string name = fmt::format("{}:{}:{{}}", kind, position);
    DescribeIo(std::array{pdo, io::Run(count, io::Unsigned(bits, name))});
  };
  switch (module.kind) {
    case digitalInputs:
      offer(digitalIn, digitalChannels);
      return show(io::Received(position), digitalChannels, 1, "D.IN");
    case digitalOutputs:
      offer(digitalOut, digitalChannels);
      return show(io::Sent(position), digitalChannels, 1, "D.OUT");
    case mixed:
      // A mixed module has two analog inputs and two analog outputs. In its images the digital channels begin
      // at bit 0, and the analog ones at bit 32. No machine has such a module yet, and the monitors show only
      // its title.
      for (const ChannelKind kind : {digitalIn, digitalOut}) offer(kind, digitalChannels);
      for (const ChannelKind kind : {analogIn, analogOut}) offer(kind, 2, ACC_FIELD::Word(2).offset);
      return;
    case analog:
      for (const ChannelKind kind : {analogIn, analogOut}) offer(kind, analogChannels);
      show(io::Received(position), analogChannels, 16, "A.IN");
      return show(io::Sent(position), analogChannels, 16, "A.OUT");
    case none:
      return;
  }
}

// Settings

std::span<IOB112::Module> IOB112::ModulesAt(int position) {
  if (position == 0) return modules_;
  if (!HasPlaceFor("module", position, positions)) return {};
  return {&modules_[position - 1], 1};
}

template <int IOB112::Module::*setting>
void IOB112::Set(int position, int value) {
  for (Module& module : ModulesAt(position)) module.*setting = value;
}

bool IOB112::SetConfig(std::string_view name, TWFvalues values) {
  // The first value of each setting is the position of a module, or 0 for all modules.
  static constexpr ConfigKey keys[] = {
      {"A Refresh", Member<&IOB112::Set<&Module::analogRefresh>>},
      {"D Refresh", Member<&IOB112::Set<&Module::digitalRefresh>>},
      {"AI Filter", Member<&IOB112::Set<&Module::analogFilter>>},
      {"DI Filter", Member<&IOB112::Set<&Module::digitalFilter>>},
      {"AI Inhibit Time", Member<&IOB112::Set<&Module::analogInhibitTime>>},
      {"DI Inhibit Time", Member<&IOB112::Set<&Module::digitalInhibitTime>>},
      {"AI Threshold", Member<&IOB112::SetThreshold>},
      {"DO Keep Last On Error", Member<&IOB112::KeepOutputOnError>},
      {"DO Set Value On Error", Member<&IOB112::SetOutputOnError>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

void IOB112::SetThreshold(int position, int input, int value) {
  if (!HasPlaceFor("analog input", input, analogChannels)) return;
  for (Module& module : ModulesAt(position)) module.thresholds[input - 1] = value;
}

void IOB112::KeepOutputOnError(int position, int output) {
  if (!HasPlaceFor("output", output, digitalChannels)) return;
  for (Module& module : ModulesAt(position)) module.errorMask &= ~(1 << (output - 1));
}

void IOB112::SetOutputOnError(int position, int output, bool value) {
  if (!HasPlaceFor("output", output, digitalChannels)) return;
  const int bit = 1 << (output - 1);
  // On an error the board changes only the outputs in `errorMask`, and gives them their bits of
  // `errorValues`. A module of digital outputs gets these two words when the board starts the next time
  // (WriteSettings).
  for (Module& module : ModulesAt(position)) {
    module.errorMask |= bit;
    module.errorValues = value ? module.errorValues | bit : module.errorValues & ~bit;
  }
}

// The start

int IOB112::SetUp() {
  if (!DiscoverModules()) return initFailed;
  for (int position = 1; position <= positions; ++position) WriteSettings(position);
  return initReady;
}

bool IOB112::DiscoverModules() {
  // While a module is not ready, the board answers notReady in place of the module's kind. `patienceMs` is
  // for all modules together.
  constexpr int notReady = 0xFE, pauseMs = 100, patienceMs = 10'000;
  const std::int64_t deadline = plat::ticks_ms() + patienceMs;
  for (int position = 1; position <= positions; ++position) {
    std::optional<std::int64_t> kind;
    while ((kind = ReadNumber({0x2000, position, 1})) == notReady) {
      if (plat::ticks_ms() >= deadline) {
        Log(logAlways, "%s: module %d is not ready", Name().c_str(), position);
        return false;
      }
      plat::sleep_ms(pauseMs);
    }
    // If the kind can't be read, the module keeps the kind from the list of modules that the constructor was
    // given. From now on the kind only decides which settings the module gets. The channels that can be bound
    // stay those of the list.
    if (kind) modules_[position - 1].kind = static_cast<Kind>(*kind);
  }
  return true;
}

void IOB112::WriteSettings(int position) {
  const Module& module = modules_[position - 1];
  // The settings of each kind of module. An object's index grows with the module's position, and the table
  // has the index for position 0. An analog module has four analog inputs, and takes each threshold as one
  // byte. A mixed module has two analog inputs, and takes each threshold as two bytes. The driver knows no
  // object for `digitalInhibitTime`, so the board never gets this setting.
  const struct {
    Kind kind;
    DeviceObject object;
    int value;
  } rows[] = {
      {digitalInputs, {0x2020, 3, 1}, module.digitalRefresh},
      {digitalInputs, {0x2020, 4, 1}, module.digitalFilter},
      {digitalOutputs, {0x2030, 3, 1}, module.digitalRefresh},
      {digitalOutputs, {0x2030, 4, 2}, module.errorMask},
      {digitalOutputs, {0x2030, 5, 2}, module.errorValues},
      {mixed, {0x2010, 15, 1}, module.analogInhibitTime},
      {mixed, {0x2010, 16, 2}, module.thresholds[0]},
      {mixed, {0x2010, 17, 2}, module.thresholds[1]},
      {analog, {0x2040, 9, 1}, module.analogRefresh},
      {analog, {0x2040, 10, 1}, module.analogFilter},
      {analog, {0x2040, 12, 1}, module.analogInhibitTime},
      {analog, {0x2040, 13, 1}, module.thresholds[0]},
      {analog, {0x2040, 14, 1}, module.thresholds[1]},
      {analog, {0x2040, 15, 1}, module.thresholds[2]},
      {analog, {0x2040, 16, 1}, module.thresholds[3]},
  };
  for (const auto& [kind, object, value] : rows) {
    if (kind == module.kind) Write({object.index + position, object.subIndex, object.length}, value);
  }
}
