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
///     keypad->SetConfig("OnChange:3", {command});       // for both contacts of button 3
///     keypad->SetConfig("OnLongPress:3.1", {command});  // after 1.5 s
///     keypad->BindAxisInput("Button:3.1", isPressed);
///     keypad->BindAxisOutput("Led:3", state);
///     keypad->BindAxisOutput("AddInput:3.1", otherKey);  // the contact also follows this variable
///
/// "AddInput:" is for a key or button elsewhere that does the same as a key of the keypad. While its variable
/// is not 0, the contact counts as pressed.
///
/// A contact with a long press posts its command "OnPress:" only when it is released before the 1.5 s are
/// over.
///
/// In these cases the driver posts no command for a press, so the operator has to release the key and press
/// it anew:
/// - The contact is already pressed, or its variable is already on, when the cycle begins.
/// - The contact has a long press, and a print job has the machine or is to get it. The command would come
/// only after 1.5 s or at the release, and could then begin something in a pause of the job.
/// - The contact has a long press, and another such contact is pressed before the 1.5 s are over.
/// - The contact has a long press, and the pause key is pressed before the 1.5 s are over.
///
/// A variable that is on when a stop comes no longer counts as a press, until the variable has been 0 again.
class IOB238 : public IobBoard {
 public:
  /// Makes the driver. If the address is empty, there is no board. A contact then counts as pressed only
  /// while a variable that was bound to it with "AddInput:" is not 0.
  static std::shared_ptr<IOB238> Create(std::string_view name, int id, std::string_view address);
  IOB238(std::string_view name, int id, std::string_view address);
  IOB238(std::string_view name, int id);

  /// Sets the command that a contact posts to the main panel on an event. `name` has the event and the
  /// contact, as in "OnPress:3.1". A command of 0 means none.
  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Lets the variable follow a contact. `name` is that of the contact, as in "Button:3.1".
  void BindAxisInput(int axis, std::string_view name, TWFflag& variable) override;
  /// Lets the variable set the state of an LED ("Led:3"), or adds it to a contact ("AddInput:3.1"). The
  /// contact then also counts as pressed while the variable is not 0.
  void BindAxisOutput(int axis, std::string_view name, TWFflag& variable) override;
  using TWFdrv::BindAxisInput, TWFdrv::BindAxisOutput;
  /// Does one cycle's work of the keypad: sends the states of the LEDs, and posts the commands of the
  /// contacts that were pressed or released.
  void Process() override;

  static constexpr int buttonCount = 12, contactCount = 2 * buttonCount;

 private:
  /// The commands that one contact posts to the main panel. 0 stands for no command.
  struct Contact {
    int onPress = 0, onRelease = 0;
    std::optional<int> onLongPress;
  };
  /// A variable of the machine, such as that of another unit's key. While it is not 0, the contact (0 to 23)
  /// counts as pressed.
  struct ExtraInput {
    const TWFflag* variable;
    int contact;
    /// Decides whether the variable counts as a press. A variable that is already on when the cycle begins or
    /// a stop comes has to become 0 first.
    HeldKey key = {};
  };

  std::optional<std::string> Identify() override;
  /// Returns false for an IOB238, which never gets new firmware.
  bool MayBeUpdated() const override { return isIob243_ && IobBoard::MayBeUpdated(); }
  /// Does the last step of the keypad's start: writes the settings, and reads which contacts are already
  /// pressed.
  int SetUp() override;

  /// The start reads the state of all contacts once (SetUp). Returns true while the process data may still be
  /// older than this reading.
  [[nodiscard]] bool AreInputsOlderThanTheStart();
  /// Returns a bit for each contact that counts as pressed, because of its button or because of a variable of
  /// the machine, such as that of another unit's key.
  [[nodiscard]] std::uint64_t PressedContacts();
  /// Watches the contact `held_`, which has a command for a long press. Posts the command of a long press
  /// when the contact has been held long enough, or that of a short press when it is released before.
  /// `pressed` is the result of PressedContacts.
  void WatchLongPress(std::uint64_t pressed);
  /// Notes the new state of a contact, and posts the command for this change. If the contact has a long
  /// press, the command for a press follows later (WatchLongPress).
  void Change(int contact, bool isPressed);
  /// Posts a command to the main panel. Does nothing for command 0.
  void Post(int command, bool isPressed);

  ACC_IMAGE inputs_, outputs_;
  bool isIob243_ = false;

  std::array<Contact, contactCount> contacts_;
  std::vector<ExtraInput> extraInputs_;
  std::array<const TWFflag*, buttonCount> leds_{};

  ACC_IMAGE states_;  ///< a bit for each contact, which is on while the contact counts as pressed
  /// The contacts as the start has read them. Empty once the inputs are as new as this reading.
  std::optional<std::int64_t> firstContacts_;
  bool hasReceived_ = false;    ///< the keypad has sent its inputs since the start
  IntervalTimer catchUpTimer_;  ///< limits the wait for inputs that are new enough
  std::optional<int> held_;     ///< the contact whose press may become a long one
  TWFmandate pressMandate_;     ///< the mandate that the press of the contact `held_` has taken
  IntervalTimer holdTimer_;     ///< measures how long the contact `held_` has been pressed
};
