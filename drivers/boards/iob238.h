#pragma once

#include <array>
#include <memory>
#include <vector>

#include "drivers/boards/iob_board.h"
#include "drivers/held_key.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// The driver of the keypad on the operator's console, which is an IOB238 or an IOB243. The keypad has twelve
/// buttons with two contacts each, and twelve LEDs with four states each. "3.1" is the first contact of
/// button 3. When a contact is pressed or released, the driver posts a command to the main panel, as if the
/// operator had touched a control there. Commands and variables are given before the cycle starts:
///
///     keypad->SetConfig("OnPress:3.1", {command});      // also "OnRelease:", and "OnChange:" for both
///     keypad->SetConfig("OnChange:3", {command});       // of both contacts
///     keypad->SetConfig("OnLongPress:3.1", {command});  // after 1.5 s
///     keypad->BindAxisInput("Button:3.1", isPressed);
///     keypad->BindAxisOutput("Led:3", state);
///     keypad->BindAxisOutput("AddInput:3.1", presses);  // a variable that presses the contact too
///
/// A contact with a long press posts its command "OnPress:" only when it is released before the 1.5 s are
/// over.
///
/// A contact or variable that is already pressed when the cycle begins has to be released first. The same
/// holds for a variable that is pressed when a stop comes, and for a contact with a long press that was
/// pressed while a print job had the machine.
class IOB238 : public IobBoard {
 public:
  /// Makes the driver. If the address is empty, there is no board, and only variables press the contacts.
  static std::shared_ptr<IOB238> Create(std::string_view name, int id, std::string_view address);
  IOB238(std::string_view name, int id, std::string_view address);
  IOB238(std::string_view name, int id);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  void BindAxisInput(int axis, std::string_view name, TWFflag& variable) override;
  void BindAxisOutput(int axis, std::string_view name, TWFflag& variable) override;
  using TWFdrv::BindAxisInput, TWFdrv::BindAxisOutput;
  void Process() override;

  static constexpr int buttonCount = 12, contactCount = 2 * buttonCount;

 private:
  /// The commands of one contact, as the main panel knows them. 0 means that there is none.
  struct Contact {
    int onPress = 0, onRelease = 0;
    std::optional<int> onLongPress;
  };
  /// A variable of the machine that presses a contact (0 to 23) while it is not 0.
  struct ExtraInput {
    const TWFflag* variable;
    int contact;
    /// The variable can belong to a key of another device, whose inputs may come after the keypad's own.
    HeldKey key = {};
  };

  std::optional<std::string> Identify() override;
  /// Returns false for an IOB238, which gets no updates.
  bool MayBeUpdated() const override { return isIob243_ && IobBoard::MayBeUpdated(); }
  int SetUp() override;

  /// Returns true while the inputs may still be older than the contacts that the start has read.
  [[nodiscard]] bool AreInputsOlderThanTheStart();
  /// Returns a bit for each contact that is pressed, be it by its button or by a variable.
  [[nodiscard]] std::uint64_t PressedContacts();
  /// Posts the command of a long press when the contact has been held long enough, or that of a short press
  /// when it is released before.
  void WatchLongPress(std::uint64_t pressed);
  /// Notes the new state of a contact, and posts its command.
  void Change(int contact, bool isPressed);
  /// Posts a command to the main panel. Does nothing for command 0.
  void Post(int command, bool isPressed);

  ACC_IMAGE inputs_, outputs_;
  bool isIob243_ = false;

  std::array<Contact, contactCount> contacts_;
  std::vector<ExtraInput> extraInputs_;
  std::array<const TWFflag*, buttonCount> leds_{};

  ACC_IMAGE states_;  ///< a bit for each contact, as the driver has last acted on it
  /// The contacts as the start has read them. Empty once the inputs are as new as this reading.
  std::optional<std::int64_t> firstContacts_;
  bool hasReceived_ = false;    ///< the keypad has sent its inputs since the start
  IntervalTimer catchUpTimer_;  ///< limits the wait for inputs that are new enough
  std::optional<int> held_;     ///< the contact whose press may become a long one
  TWFmandate pressMandate_;     ///< the mandate of that press
  IntervalTimer holdTimer_;     ///< measures that press
};
