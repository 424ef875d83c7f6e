#include "drivers/boards/iob238.h"

#include <fmt/format.h>

#include "drivers/boards/number_pair.h"
#include "frameworklib/core/app.h"
#include "model/codes/machine_keys.h"
#include "model/words/job_state.h"
#include "platform/text.h"

namespace {

constexpr ACC_FIELD allContacts{0, IOB238::contactCount};
constexpr int ledBits = 2;
/// How many variables can be added to the keypad's contacts. A contact also counts as pressed while a
/// variable that was added to it is not 0. BindAxisOutput ignores any further variable.
constexpr std::size_t mostExtraInputs = 128;

/// The board's object that holds the present state of all contacts, a bit for each.
constexpr DeviceObject contactsObject{0x2011, 1, 4};
/// Values that each start writes into the board: index, sub-index and length of the object, and its value.
/// What they set is up to the board's firmware.
constexpr ACC_DEV::SdoWrite defaults[] = {{0x2011, 40, 1, 5}, {0x2011, 41, 1, 2}};

constexpr IobBoard::Model model{.letters = "IOB243", .deviceName = "IO243", .code = 11};

/// What can happen to a contact. The values are bits, because one setting can be for several events:
/// "OnChange:" is for press and release.
enum Event { press = 1, release = 2, longPress = 4 };
/// A setting by which SetConfig gives a command to a contact. Its name begins with `prefix`.
struct EventKey {
  std::string_view prefix;
  int events;
  bool takesButton = false;  ///< the name may end in a button's number, and then means both of its contacts
};
constexpr EventKey eventKeys[] = {
    {"OnPress:", press},
    {"OnRelease:", release},
    {"OnLongPress:", longPress},
    {"OnChange:", press | release, true},
};
constexpr std::string_view addInputPrefix = "AddInput:";

/// Returns the numbers that follow the prefix in the name. Returns nothing when the name has another prefix.
[[nodiscard]] std::optional<NumberPair> After(std::string_view prefix, std::string_view name) {
  if (!plat::equal_ignoring_case(name.substr(0, prefix.size()), prefix)) return std::nullopt;
  return ReadNumberPair(name.substr(prefix.size()), '.');
}

[[nodiscard]] bool IsButton(std::optional<int> number) {
  return number >= 1 && number <= IOB238::buttonCount;
}

/// Returns the number of the contact, from 0 to 23, which is also its bit in the process data. Returns
/// nothing when there is no such contact.
[[nodiscard]] std::optional<int> ContactOf(const std::optional<NumberPair>& numbers) {
  if (!numbers || !IsButton(numbers->first) || (numbers->second != 1 && numbers->second != 2))
    return std::nullopt;
  return 2 * (*numbers->first - 1) + *numbers->second - 1;
}

}  // namespace

std::shared_ptr<IOB238> IOB238::Create(std::string_view name, int id, std::string_view address) {
  return address.empty() ? std::make_shared<IOB238>(name, id) : std::make_shared<IOB238>(name, id, address);
}

IOB238::IOB238(std::string_view name, int id) : IobBoard(model, name, id) {}

IOB238::IOB238(std::string_view name, int id, std::string_view address) : IobBoard(model, name, id, address) {
  device->AddRxPDO(&inputs_);
  device->AddTxPDO(&outputs_);
  // These are the names for the monitors. The contacts are in the first process-data object that the board
  // sends, and the LEDs in the first one that it gets.
  DescribeIo(std::array{io::Title("Inputs"), io::Received(1)});
  for (int button = 1; button <= buttonCount; ++button) {
    DescribeIo(std::array{io::Run(2, io::Bit(fmt::format("Button:{}.{{}}", button)))});
  }
  DescribeIo(
      std::array{io::Title("Outputs"), io::Sent(1), io::Run(buttonCount, io::Unsigned(ledBits, "Led:{}"))});
}

// Commands and bindings

bool IOB238::SetConfig(std::string_view name, TWFvalues values) {
  // "AddInput:" needs a variable, and a setting has only values. So the setting is refused: this name works
  // only with BindAxisOutput.
  if (After(addInputPrefix, name)) {
    Log(logAlways, "%s: %s needs a variable: bind it", Name().c_str(), std::string(name).c_str());
    return false;
  }
  // The name is the prefix of an event, followed by a contact or a button, as in "OnPress:3.1" or
  // "OnChange:3". At most one of `eventKeys` fits a name.
  bool isKnown = false;
  for (const EventKey& key : eventKeys) {
    const auto numbers = After(key.prefix, name);
    if (!numbers) continue;
    isKnown = true;
    // Without a second number the name means a whole button. Its two contacts are neighbours.
    const bool isOfButton = key.takesButton && !numbers->second;
    const auto first = ContactOf(isOfButton ? NumberPair{numbers->first, 1} : numbers);
    if (!first) {
      // A contact that does not exist makes the setting an unknown one. Unknown settings are ignored, and do
      // not count as refused (IgnoreKey).
      Log(logAlways, "%s: no place to set %s", Name().c_str(), std::string(name).c_str());
      return true;
    }
    // The command is the setting's first value.
    const auto command = keys::Read<int>(values.About(name, logChannel), 0);
    if (!command) return false;
    for (Contact& contact : std::span(contacts_).subspan(*first, isOfButton ? 2 : 1)) {
      if ((key.events & press) != 0) contact.onPress = *command;
      if ((key.events & release) != 0) contact.onRelease = *command;
      if ((key.events & longPress) != 0) contact.onLongPress = *command;
    }
  }
  return isKnown || IgnoreKey(name, values);
}

void IOB238::BindAxisInput(int /*axis*/, std::string_view name, TWFflag& variable) {
  const auto contact = ContactOf(After("Button:", name));
  if (!contact) return IgnoreBinding(name);
  AddInputBit(variable, states_, *contact);
}

void IOB238::BindAxisOutput(int /*axis*/, std::string_view name, TWFflag& variable) {
  const auto led = After("Led:", name);
  const auto contact = ContactOf(After(addInputPrefix, name));
  if (led && IsButton(led->first)) {
    leds_[*led->first - 1] = &variable;
  } else if (contact && extraInputs_.size() < mostExtraInputs) {
    // No machine adds nearly as many variables as this limit allows.
    extraInputs_.push_back({&variable, *contact});
  } else {
    IgnoreBinding(name);
  }
}

// The start

std::optional<std::string> IOB238::Identify() {
  const std::string name = ReadDeviceName();
  isIob243_ = name.starts_with(model.deviceName);
  if (isIob243_) return "IOB243";
  if (name.starts_with("IO238")) return "IOB238";
  return std::nullopt;
}

int IOB238::SetUp() {
  device->SendSdoList(defaults);
  // The contacts are read once here, so that a contact that is held since before the start is no new press.
  // The process data that arrive first can be older than this reading. Process ignores such data
  // (AreInputsOlderThanTheStart).
  const auto word = static_cast<std::uint32_t>(ReadNumber(contactsObject).value_or(0));
  Log(logSteps, "First IN: %X", word);
  firstContacts_ = allContacts.Of(word);
  states_.Set(allContacts, word);
  return initReady;
}

// The cycle

void IOB238::Process() {
  for (int i = 0; i < buttonCount; ++i) {
    if (leds_[i] != nullptr) outputs_.Set({ledBits * i, ledBits}, *leds_[i]);
  }
  // PressedContacts has to be called in every cycle, even while its result does not count yet. A contact can
  // also be pressed by a variable, such as that of another unit's key. After a stop, PressedContacts has to
  // see the variable at 0 once. Otherwise the next press by this variable would not count (HeldKey).
  const std::uint64_t pressed = PressedContacts();
  if (AreInputsOlderThanTheStart()) return;

  // WatchLongPress comes before Change, so that the command of a short press is posted before the command of
  // its release.
  if (held_) WatchLongPress(pressed);
  // `states_` has the contacts that counted as pressed in the last cycle.
  const std::uint64_t changed = pressed ^ states_.Load();
  for (int contact = 0; changed >> contact != 0; ++contact) {
    if ((changed >> contact & 1) != 0) Change(contact, (pressed >> contact & 1) != 0);
  }
  // OperatorMayFeed is false while a print job has the machine or is to get it. The driver then forgets a
  // press that may become a long one, and posts neither its short nor its long command. Otherwise a key that
  // was pressed just before a pause of the job could begin something in the pause.
  if (!OperatorMayFeed()) held_.reset();
}

bool IOB238::AreInputsOlderThanTheStart() {
  constexpr int patienceMs = 1000;
  if (!firstContacts_) return false;
  hasReceived_ = hasReceived_ || device->rxChanged != 0;
  // The inputs are as new as the start's reading when they equal it. If a contact has changed in between,
  // the inputs may never equal the reading. So the wait ends a second after the first inputs have come.
  if (inputs_.Get(allContacts) == firstContacts_ || catchUpTimer_.TickIfEnabled(hasReceived_, patienceMs)) {
    firstContacts_.reset();
  }
  return firstContacts_.has_value();
}

std::uint64_t IOB238::PressedContacts() {
  std::uint64_t pressed = inputs_.Load() & allContacts.Mask();
  for (ExtraInput& input : extraInputs_) {
    // While a variable is set, its contact counts as pressed. But after a stop, such as the opening of a
    // cover, a variable that was already set has to become 0 first: until then MayMove returns false. MayMove
    // is not told that a cover is still open (`isHalted`), because a contact moves nothing by itself. Whoever
    // moves an axis for the contact has to look for an open cover himself.
    if (input.key.MayMove(*input.variable != 0, /*isHalted=*/false))
      pressed |= std::uint64_t{1} << input.contact;
  }
  return pressed;
}

void IOB238::WatchLongPress(std::uint64_t pressed) {
  constexpr int longPressMs = 1500;
  const bool isReleased = (pressed >> *held_ & 1) == 0;
  // The press goes on, and is not long enough yet.
  if (!isReleased && !holdTimer_.Tick(longPressMs)) return;
  const Contact& contact = contacts_[*held_];
  held_.reset();
  // The command belongs to the press, so it gets the mandate of the moment when the contact was pressed. A
  // stop since then has ended this mandate.
  const TWFmandate::Scope scope(pressMandate_);
  // Both commands tell of a press, although the contact is already released after a short one.
  Post(isReleased ? contact.onPress : *contact.onLongPress, /*isPressed=*/true);
}

void IOB238::Change(int contact, bool isPressed) {
  states_.Set(ACC_FIELD::Bit(contact), isPressed);
  const Contact& commands = contacts_[contact];
  if (!isPressed) return Post(commands.onRelease, false);
  if (!commands.onLongPress) {
    // At a press of the pause key the driver forgets the press of another contact that may still become a
    // long one (`held_`). Otherwise that press could begin a feed in the pause.
    if (commands.onPress == keyPause) held_.reset();
    return Post(commands.onPress, true);
  }
  // The command of this press has to wait: it depends on how long the press lasts. If another contact was
  // waiting for the same reason, its press is forgotten: neither its short nor its long command is posted.
  held_ = contact;
  pressMandate_ = TWFmandate();
  holdTimer_.Reset();
}

void IOB238::Post(int command, bool isPressed) {
  if (command == 0) return;
  // The panel's answer to the command may depend on the variables that are bound to the contacts. So they get
  // their new values before the command is posted.
  CopyInputs();
  TWFapp::PostPanelUpdate(command, isPressed);
}
