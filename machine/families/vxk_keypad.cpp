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
    const char* name;                 // as the monitors show the contact
    TWFflag* word = nullptr;          // is set while the contact is pressed
    TWFflag* secondSource = nullptr;  // a word that presses the contact, too
  };
  auto& buttons = Plotter.buttons;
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
  // The commands that the keypad gives to the main panel. An event without a contact's number is that of
  // either contact.
  static constexpr std::pair<const char*, MachineKey> actions[] = {
      {"OnPress:1.1", keyMediaForward},      //
      {"OnLongPress:1.1", keyMediaReverse},  //
      {"OnPress:5.1", keyPause},             //
      {"OnChange:9", keyBeltSpeed},          //
      {"OnChange:2", keyIntroductionMode},   //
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
