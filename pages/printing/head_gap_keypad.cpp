#include "pages/printing/head_gap_keypad.h"

#include "machine/commands/commands.h"
#include "machine/measures.h"
#include "model/machine_model.h"
#include "pages/frame/jog_cross.h"

void UI_PAGE_HeadGap_Keyboard::Declare(PageBuilder& page) {
  // The oldest machines have no such buttons, because their heads go to a new gap as soon as it is accepted.
  if (ModelIs(models::withLegacyCapping)) return;
  page.Add(ID_HEAD_HEIGHT_CHECK, "<Check height>", UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM, {0, 9, 3, 1});
  page.Add(ID_LEFT_HG, Icon("Arrow_left"), UI_BUTTON | UI_MOMENTARY, {6, 9, 1, 1});
  page.Add(ID_RIGHT_HG, Icon("Arrow_right"), UI_BUTTON | UI_MOMENTARY, {7, 9, 1, 1});
}

bool UI_PAGE_HeadGap_Keyboard::HasTypedGap() const {
  return Parm("HeadGap").IsEditing() && Window().IsValueValid();
}

void UI_PAGE_HeadGap_Keyboard::Refresh(bool /*timerTick*/) {
  Enable(HasTypedGap(), {ID_HEAD_HEIGHT_CHECK});
}

void UI_PAGE_HeadGap_Keyboard::CheckHeight() const {
  // The raw value is what the operator has typed. GetDouble would return the gap from before.
  if (HasTypedGap()) CTRL_Execute(CMD_Z_POSITION | commandWait, AboveBelt(Parm("HeadGap").GetRawDouble()));
}

bool UI_PAGE_HeadGap_Keyboard::OnCommand(const TWFcommand& command) {
  // CheckHeight waits on the main thread. So the operator can neither change the typed gap nor close the
  // keyboard until the heads are there.
  const CommandTable table = {
      {ID_HEAD_HEIGHT_CHECK, atOnce, [this] { CheckHeight(); }},
      {ID_LEFT_HG, held, [](CommandCall call) { JogCarriage(jogLeft, call.pressed); }},
      {ID_RIGHT_HG, held, [](CommandCall call) { JogCarriage(jogRight, call.pressed); }},
  };
  return RunCommand(command, table);
}
