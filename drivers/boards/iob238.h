#pragma once

#include <array>
#include <memory>
#include <vector>

#include "drivers/boards/iob_board.h"
#include "drivers/held_key.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// The keypad of the operator's console, an IOB238 or an IOB243: twelve buttons with two contacts each, and
/// twelve LEDs with four states. A contact, "3.1" for the first of button 3, posts commands to the main panel
/// as if a control had been touched. They are given before the cycle starts:
///
///     keypad->SetConfig("OnPress:3.1", {command});      // also "OnRelease:", and "OnChange:" for both
///     keypad->SetConfig("OnChange:3", {command});       // of both contacts
///     keypad->SetConfig("OnLongPress:3.1", {command});  // after 1.5 s; else "OnPress:" at the release
///     keypad->BindAxisInput("Button:3.1", isPressed);
///     keypad->BindAxisOutput("Led:3", state);
///     keypad->BindAxisOutput("AddInput:3.1", presses);  // a variable that presses the contact too
///
/// A contact or variable that is pressed when the cycle begins has to be released first. So has a variable
/// after a stop, and a contact with a long press that was pressed while a job had the machine.
class IOB238 : public IobBoard {
 public:
  /// With an empty address there is no board, and only variables press the contacts.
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
  /// Commands of the main panel; 0: none.
  struct Contact {
    int onPress = 0, onRelease = 0;
    std::optional<int> onLongPress;
  };
  struct ExtraInput {
    const TWFflag* variable;
    int contact;
    HeldKey key = {};  ///< of another device, whose inputs may come after the keypad's own
  };

  std::optional<std::string> Identify() override;
  bool MayBeUpdated() const override { return isIob243_ && IobBoard::MayBeUpdated(); }
  int SetUp() override;

  [[nodiscard]] bool AreInputsOlderThanTheStart();
  [[nodiscard]] std::uint64_t PressedContacts();
  void WatchLongPress(std::uint64_t pressed);
  void Change(int contact, bool isPressed);
  void Post(int command, bool isPressed);

  ACC_IMAGE inputs_, outputs_;
  bool isIob243_ = false;

  std::array<Contact, contactCount> contacts_;
  std::vector<ExtraInput> extraInputs_;
  std::array<const TWFflag*, buttonCount> leds_{};

  ACC_IMAGE states_;                           ///< of the contacts, as they were last acted on
  std::optional<std::int64_t> firstContacts_;  ///< read at the start, until the process data have caught up
  bool hasReceived_ = false;
  IntervalTimer catchUpTimer_;
  std::optional<int> held_;  ///< the contact that may become a long press
  TWFmandate pressMandate_;  ///< of the press that may become a long one
  IntervalTimer holdTimer_;
};
