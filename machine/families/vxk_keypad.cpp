// The keypad on the console of the VXK family's machines.

#include <string>

#include "drivers/boards/iob238.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/plotter.h"
#include "model/codes/machine_keys.h"

void PLOTTER::AddKeypad() {
  // A button or selector of the keypad has one or two contacts: "9.2" is the second one of button 9.
  struct Contact {
    std::string number;
    const char* name;  // as the monitors show the contact
    // Set while the contact is pressed. Null for a contact that only gives one of the commands below.
    TWFflag* word = nullptr;
    // The word of another key or button for the same purpose, such as a key at the washer. While this word is
    // set, the contact counts as pressed, too.
    TWFflag* secondSource = nullptr;
  };
  auto& buttons = Plotter.buttons;
  // "EL" in a name means the widener, a unit that spreads the media.
  const Contact contacts[] = {
      {"1.1", "Media feed", nullptr, &Plotter.washer.beltMove},
      {"5.1", "Pause", nullptr, &media.pauseInput},
      {"9.1", "Belt speed less", &buttons.speedMinus, &Plotter.washer.beltSpeedLess},
      {"9.2", "Belt speed more", &buttons.speedPlus, &Plotter.washer.beltSpeedMore},
      {"6.1", "Moving roll rev", &buttons.rollReverse, &UI_PressedState(keyMovingRollReverse)},
      {"6.2", "Moving roll fwd", &buttons.rollForward, &UI_PressedState(keyMovingRollForward)},
      {"2.1", "Moving roll pendulum", &buttons.rollPendulum},
      {"2.2", "Moving roll auto", &buttons.rollAuto},
      {"10.1", "Pressure roll"},
      {"4.1", "Unwinder Rev", &vxk.unwinderReverse},
      {"4.2", "Unwinder Fwd", &vxk.unwinderForward},
      {"8.1", "Unwinder Jog Rev", &unwinder.jogReverse},
      {"8.2", "Unwinder Jog Fwd", &unwinder.jogForward},
      {"12.1", "Unwinder Feed", &vxk.unwinderFeed},
      {"11.1", "EL Jog Rev", &buttons.widenerReverse},
      {"11.2", "EL Jog Fwd", &buttons.widenerForward},
      {"3.1", "EL CenteringAutoEn", &buttons.centering},
  };
  // The commands that the keypad gives to the main panel. An event such as "OnChange:9" names no contact, so
  // it stands for both contacts of its button. After a long press of contact 1.1 the panel gets only the
  // command of "OnLongPress:1.1", and not that of "OnPress:1.1" as well.
  static constexpr std::pair<const char*, MachineKey> actions[] = {
      {"OnPress:1.1", keyMediaForward},      //
      {"OnLongPress:1.1", keyMediaReverse},  //
      {"OnPress:5.1", keyPause},             //
      {"OnChange:9", keyBeltSpeed},          //
      {"OnChange:2", keyIntroductionMode},   // the selector of the moving roll's mode
      {"OnPress:10.1", keyPressureRoll},     //
      {"OnChange:4", keyUnwinderDirection},
  };

  const auto keypad = Install(KeypadDrv, IOB238::Create("Keypad", 202, "tarn_iob:1->can1:2"));
  for (const auto& [event, command] : actions) keypad->SetConfig(event, {command});
  for (const Contact& contact : contacts) {
    if (contact.word != nullptr) keypad->BindAxisInput("Button:" + contact.number, *contact.word);
    if (contact.secondSource != nullptr)
      keypad->BindAxisOutput("AddInput:" + contact.number, *contact.secondSource);
    keypad->RenameIo("Button:" + contact.number, contact.name);
  }
  keypad->BindAxisOutput("Led:1", media.movingLamp);
  keypad->BindAxisOutput("Led:2", Plotter.leds.movingRoll);
  keypad->BindAxisOutput("Led:10", Plotter.leds.pressureRoll);
}
