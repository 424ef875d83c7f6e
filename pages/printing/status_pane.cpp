#include "pages/printing/status_pane.h"

#include <fmt/format.h>

#include "frameworklib/core/write_filter.h"
#include "machine/commands/environment.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/records/counters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/read_out.h"
#include "pages/printing/unit_strip.h"
#include "platform/clock.h"
#include "printing/status_text.h"

namespace {

/// What the top of the page can show, in the order of the choices of "Settings.LeftInfoPane". `buffer` is how
/// much of the job has been received.
enum class Information { none, clock, climate, buffer };

Information ChosenInformation() {
  return static_cast<Information>(Parm("Settings.LeftInfoPane").GetInt());
}

// The names of the black pictures. The last six digits of a name are a colour, as RRGGBB. The two zeros
// before them give this colour to the whole shape of the picture.
constexpr const char* plainThermometer = "Icon_Temperature[36,36]#00000000";
constexpr const char* plainHygrometer = "Icon_Humidity[36,36]#00000000";

/// Returns the picture for the room's temperature in °C: blue for a cold room, red for a hot one.
const char* Thermometer(int degrees) {
  if (degrees < 23) return "Icon_Temperature[36,36]#000000FF";
  return degrees < 28 ? plainThermometer : "Icon_Temperature[36,36]#00FF0000";
}

/// Returns the picture for the room's humidity. It is orange for dry air.
const char* Hygrometer(int percent) {
  return percent < 50 ? "Icon_Humidity[36,36]#00FF8000" : plainHygrometer;
}

std::string ClockText() {
  // On the machine's own panel computer the operator's local time is set as if it were UTC (see
  // system_settings.cpp). So it has to be read as UTC too.
  const plat::Zone zone = WriteFilter_EmbeddedEdition() ? plat::Zone::utc : plat::Zone::local;
  const plat::Calendar now = plat::calendar(plat::now().seconds, zone);
  return fmt::format("{:02}/{:02} {:02}:{:02}.{:02}", now.day, now.month, now.hour, now.minute, now.second);
}

/// Declares the controls that ShowInformation fills.
void DeclareInformation(PageBuilder& page) {
  const Information chosen = ChosenInformation();
  if (chosen == Information::climate && Plotter.climate.hasSensor) {
    page.Add(ID_ENV_T_ICON, Icon(plainThermometer), UI_LABEL, {2, 0.2});
    page.Add(ID_ENV_T_TEXT, "", UI_LEFT | UI_FONT_HUGE, {2.4, 0, 1, 1});
    page.Add(ID_ENV_H_ICON, Icon(plainHygrometer), UI_LABEL, {3.5, 0.2});
    page.Add(ID_ENV_H_TEXT, "", UI_LEFT | UI_FONT_HUGE, {3.9, 0, 1, 1});
  } else if (chosen == Information::clock || chosen == Information::buffer) {
    page.Add(ID_LEFT_INFO_PANE, "", UI_LEFT | UI_FONT_BIG, {2, 0, 3, 1});
  }
  if (Parm("Settings.ShowMediaCounter").GetInt() == 1) {
    page.Add(ID_MEDIA_COUNTER, "0.0 m", UI_RIGHT | UI_FONT_HUGE, {5, 0, 2, 1});
  }
}

/// Declares the row of pictures above the units: a sign when the carriage's speed is limited, the drops of
/// the inks, and the signs for media that has ended or has a fold.
void DeclareSigns(PageBuilder& page) {
  constexpr double y = 7;  // cells
  if (Parm("Settings.Carriage.SpeedLimit").GetInt() != 100) {
    page.Add(ID_SPEED_LIMIT_MSG, Icon("Icon_Speed"), UI_BOTTOMCENTER | UI_FONT_MEDIUM, {0.1, y});
  }
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    page.Add(ID_INK1[ink], Icon("Icon_InkDrop"), UI_TOPLEFT, {1 + 0.75 * ink, y});
  }
  // Machines with a vacuum plate have no fold sensors, and also no sign for the media's end.
  if (!ModelIs(models::withVacuumPlate)) {
    page.Add(ID_FABRIC_END, Icon("Icon_FabricEnd"), UI_LABEL, {7.1, y});
    page.Add(ID_FABRIC_DROP, Icon("Icon_FabricDrop"), UI_LABEL, {7.1, y});
  }
}

/// Opens the page with the washer's options in a frame over the panel. The frame is as high as the options
/// that this machine has, in cells, and keeps the page's own width.
void OpenWasherOptions() {
  double height = ModelIs(models::vxkFamily) ? 2.25 : 1.25;
  if (Parm("Options.WasherMovingBlade").IsOn()) height += 1.75;
  if (Parm("Options.BeltAirBlade").IsOn()) height += 1;
  ThePanel->OpenFloatingPage("WasherOptions", /*width=*/0, height);
}

/// Makes room for the dryer program's own panel, which then lies over the lower part of the page. The dryer's
/// program shows that panel itself, because it is told of the same touch.
void ShowDryerPanel() {
  DryerPanelShown = true;
  Redisplay();
}

}  // namespace

void UI_PAGE_StatusAndControls::Declare(PageBuilder& page) {
  // A touch of this picture closes the dryer program's own panel.
  if (DryerPanelShown)
    page.Add(ID_CLOSE_REMOTE_PANEL, Icon("Tab_Close"), UI_LABEL, {Pixels(750), Pixels(80)});
  DeclareInformation(page);
  DeclareSigns(page);
  DeclareUnitStrip(page);
}

void UI_PAGE_StatusAndControls::OnEnter() {
  // Without a sensor there is no climate to show. Declare can't change the setting, because it also runs when
  // the page is built out of sight for a browser, perhaps before the machine has looked for its sensor.
  // OnEnter runs only when the page is shown.
  if (ChosenInformation() == Information::climate && !Plotter.climate.hasSensor) {
    Parm("Settings.LeftInfoPane").SetInt(static_cast<int>(Information::none));
  }
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    // For the colour 0 there is no picture, so a channel without an ink shows no drop.
    const int colour = InkChannelInUse(ink) ? InkChannelColour[ink].load() : 0;
    GetWidget(ID_INK1[ink])
        .SetIcon(EfwPanelApi::InkDropPicture(colour, EfwPanelApi::DropSize::natural), /*blink=*/false);
  }
  GetWidget(ID_SPEED_LIMIT_MSG).ShowText(fmt::format("{}%", Parm("Settings.Carriage.SpeedLimit").GetInt()));
  EnterUnitStrip(*this);
}

void UI_PAGE_StatusAndControls::Refresh(bool timerTick) {
  if (timerTick) signsAreLit_ = !signsAreLit_;
  // This warning only repeats a setting. So it may also be set by a pane that is not shown, but only kept up
  // to date for browsers.
  if (glueMode_.Changed()) SetMachineWarning(warningGlueApplication, GlueApplicationMode != 0);
  RefreshUnitStrip(*this);
  ShowInformation();
  ShowFabricSigns();
  ShowInks(timerTick);
}

void UI_PAGE_StatusAndControls::ShowInformation() {
  switch (ChosenInformation()) {
    case Information::none:
      break;
    case Information::clock:
      GetWidget(ID_LEFT_INFO_PANE).ShowText(ClockText());
      break;
    case Information::climate:
      ShowClimate();
      break;
    case Information::buffer:
      GetWidget(ID_LEFT_INFO_PANE).ShowText(fmt::format("Buffer: {}%", PRINT_GetProgress()));
      break;
  }
  GetWidget(ID_MEDIA_COUNTER).ShowText(ReadOut(MediaCounter) + " m");
}

void UI_PAGE_StatusAndControls::ShowClimate() {
  const int temperature = Room.temperature, humidity = Room.humidity;
  GetWidget(ID_ENV_T_ICON).SetIcon(Thermometer(temperature), /*blink=*/false);
  GetWidget(ID_ENV_T_TEXT).ShowText(fmt::format("{}°", temperature));
  GetWidget(ID_ENV_H_ICON).SetIcon(Hygrometer(humidity), /*blink=*/false);
  GetWidget(ID_ENV_H_TEXT).ShowText(fmt::format("{}%", humidity));
}

void UI_PAGE_StatusAndControls::ShowInks(bool timerTick) {
  for (int ink = 0; UvMachine && ink < InkChannelCount; ++ink) {
    GetWidget(ID_INK1[ink])
        .ShowText(fmt::format("{:.1f}°", ThePlotter->ink.heaterTemperature[ink].GetValue()));
  }
  EfwPanelApi::DrawInkStatus(timerTick);
}

void UI_PAGE_StatusAndControls::ShowFabricSigns() {
  const bool hasFold = HasMachineWarning(warningFold);
  const bool hasEnded = JobRuns() && CTRL_GetStatus(StatusCode::mediaPresent) == 0;
  // Both signs have the same place, so only one of them is shown.
  Show(signsAreLit_ && hasEnded && !hasFold, {ID_FABRIC_END});
  Show(signsAreLit_ && hasFold, {ID_FABRIC_DROP});
}

bool UI_PAGE_StatusAndControls::OnCommand(const TWFcommand& command) {
  const auto followChoice = [this] {
    // A browser's command also reaches this pane while the pane is not shown. The command then goes on to the
    // next page, which may have the same field.
    if (!IsShown()) return CommandAnswer::goesOn;
    Redisplay();
    return CommandAnswer::done;
  };
  const CommandTable table = {
      {ID_WASHER_OPTIONS, atOnce, OpenWasherOptions},
      {ID_CALORX_SHOW_PANEL, atOnce, ShowDryerPanel},
      // A touch of the clock lets the operator choose other information, which may need other controls.
      {ID_LEFT_INFO_PANE, atOnce, followChoice},
  };
  return RunCommand(command, table);
}
