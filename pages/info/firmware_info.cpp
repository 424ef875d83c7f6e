#include "pages/info/firmware_info.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "model/app_log.h"
#include "model/installers.h"
#include "model/machine_info.h"
#include "model/machine_model.h"
#include "model/records/counters.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/usb_stick.h"
#include "platform/clock.h"

namespace {

// The stick

const std::initializer_list<std::string_view> installerPatterns = {"TW VXK*.exe", "TW-CalorX-*.exe",
                                                                   "Navigo-*.exe"};
const std::initializer_list<std::string_view> backupPatterns = {"*.vxx", "*.vxbk"};

struct Chosen {
  std::string name, path;
};

std::optional<Chosen> ChooseFile(std::initializer_list<std::string_view> patterns, ControlId button,
                                 const char* title, const char* question) {
  const auto stick = UsbStick::Find();
  if (!stick) return std::nullopt;
  const std::vector<std::string> names = stick->List(patterns);
  const auto index = EfwPanelApi::AskChoice(title, names, button);
  if (!index || !EfwPanelApi::AskYesNo(question + names[*index])) return std::nullopt;
  return Chosen{names[*index], stick->Path(names[*index])};
}

void SendToNavigo(const std::string& path) {
  switch (SendPackageToNavigo(path)) {
    case NavigoTransfer::done:
      return;
    case NavigoTransfer::fileUnreadable:
      return EfwPanelApi::ShowMessage("The package cannot be read!");
    case NavigoTransfer::unitUnreachable:
      return EfwPanelApi::ShowMessage("The Navigo unit does not answer!");
    case NavigoTransfer::brokenOff:
      return EfwPanelApi::ShowMessage("The transfer to the Navigo unit failed!");
  }
}

void Install() {
  const auto file =
      ChooseFile(installerPatterns, ID_SOFTWAREUPDATE, "Select installation package", "Installing ");
  if (!file) return;
  if (file->name.find("avigo") != std::string::npos) return SendToNavigo(file->path);
  TWFlogger::Printf(MainAppLog(), "Copying %s", file->path.c_str());
  if (!HandOverPackage(file->path)) return EfwPanelApi::ShowMessage("The package cannot be copied!");
  ThePanel->EndModal(TWFpanelApi::pauseWanted);
}

void BackUp() {
  const std::int64_t now = plat::now().seconds;
  const std::string name =
      UsbStick::PlainName(fmt::format("{} {} {}.vxbk", MachineIdentity.get().manufacturingId,
                                      TIME_Format(timeFileDate, now), TIME_Format(timeHourMinute, now)));
  const auto stick = UsbStick::Find();
  const TWFpackedBackup backup = TheApp->BackupParameters(true);
  if (!stick || !BACKUP_WriteFile(stick->Path(name), backup.bytes))
    return EfwPanelApi::ShowMessage("Backup failed!");
  SYS_FlushVolume(stick->Path(name));
  if (const auto& files = backup.outdated.empty() ? backup.damaged : backup.outdated; !files.empty()) {
    return EfwPanelApi::ShowMessage(
        fmt::format("Backup done, but not of the latest values!|Cannot save file|{}", files.front()));
  }
  if (backup.leftOut.empty()) return EfwPanelApi::ShowMessage("Backup done.");
  EfwPanelApi::ShowMessage(
      fmt::format("Backup done.|Files left out: {}|{}", backup.leftOut.size(), backup.leftOut.front()));
}

void Restore() {
  const auto file = ChooseFile(backupPatterns, ID_PARAMETERS_RESTORE, "Select file to restore",
                               "Restoring parameters from ");
  if (!file) return;
  std::string message;
  const TWFrestoreResult result = TheApp->RestoreBackup(file->path, {}, message);
  if (EfwPanelApi::AcceptRestore(result, message)) ThePanel->EndModal(TWFpanelApi::dataRestored);
}

// The identity

void ChangeIdentity(const auto& change) {
  MachineIdentity.with(change);
  SaveInfo();
  Redisplay();
}

void EditText(std::string MachineInfo::*text, const char* title) {
  TWFparm entry("", MachineIdentity.get().*text, nullptr, 0);
  if (!ThePanel->ShowKeyboard(title, entry, false)) return;
  ChangeIdentity([&](MachineInfo& info) { info.*text = entry.GetText(); });
}

void EditInstallationDate() {
  TWFparm entry("", "", nullptr, 0, "%D");
  if (!ThePanel->ShowKeyboard("Installation date", entry, false)) return;
  auto midnight = static_cast<std::int64_t>(entry.GetDouble());
  // The entry is of the local calendar, and the panel computer shows dates in UTC.
  if (midnight != 0 && WriteFilter_EmbeddedEdition()) {
    midnight = plat::seconds_of(plat::calendar(midnight, plat::Zone::local), plat::Zone::utc);
  }
  if (!std::in_range<std::int32_t>(midnight)) return EfwPanelApi::ShowMessage("The date is too late!");
  ChangeIdentity([&](MachineInfo& info) { info.installationDate = static_cast<std::int32_t>(midnight); });
}

// The counters

struct Counter {
  ControlId id;
  const char* name;
  std::string (*text)(const MachineCounters&);
  void (*reset)(MachineCounters&);
};

constexpr Counter counters[] = {
    {ID_POWER_CYCLES, "Power cycles", [](auto& all) { return std::to_string(all.powerCycles); },
     [](auto& all) { all.powerCycles = 0; }},
    {ID_POWERON_TIME, "Power on time", [](auto& all) { return TIME_Format(timeDuration, all.powerOnTime); },
     [](auto& all) { all.powerOnTime = 0; }},
    {ID_CAPPING_MOTION, "Capping motion", [](auto& all) { return std::to_string(all.cappingMotions); },
     [](auto& all) { all.cappingMotions = 0; }},
    {ID_CARRIAGE_SCANS, "Carriage scans",
     [](auto& all) { return fmt::format("{} ({:.2f} m)", all.carriageScans, all.carriageTravel / 1000); },
     [](auto& all) { all.carriageTravel = all.carriageScans = 0; }},
    {ID_PRINTED_METERS, "Printed meters",
     [](auto& all) { return fmt::format("{:.2f} ({:.2f} sqm)", all.printedLength, all.printedArea); },
     [](auto& all) { all.printedLength = all.printedArea = 0; }},
};

void ResetCounter(CommandCall call) {
  const Counter& counter = counters[call.which];
  if (!EfwPanelApi::AskYesNo(fmt::format("Reset|'{}'?", counter.name))) return;
  Counters.with(counter.reset);
  SaveCounters();
  Redisplay();
}

void DeclareVersions(PageBuilder& page, ControlRun labels, const std::vector<std::string>& versions) {
  const int count = static_cast<int>(versions.size());
  const std::uint32_t style = UI_LEFT | (count <= 13 ? UI_FONT_MEDIUM : UI_FONT_SMALL);
  for (int row = 0; row < count; ++row) {
    if (row == 0) {
      page.Add(labels[row], versions[row], UI_LEFT | UI_FONT_BIG, {1.5, 0});
    } else if (count <= 18) {
      page.Add(labels[row], versions[row], style, {2, afterLast});
    } else {
      page.Add(labels[row], versions[row], style,
               {row % 2 == 1 ? 2.0 : 5.0, Pixels(49 + 18 * ((row - 1) / 2))});
    }
  }
}

}  // namespace

void UI_PAGE_Info_Firmware::Declare(PageBuilder& page) {
  constexpr ControlRun labels = ID_TEXT1.Named("t");
  constexpr std::uint32_t text = UI_LEFT | UI_FONT_MEDIUM, forAdmins = text | UI_LEVEL(levelAdministrator);
  constexpr std::uint32_t button = UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM;
  constexpr PagePlace next{2, afterLast};

  std::vector<std::string> versions = TheApp->Versions();
  versions.resize(std::min<std::size_t>(versions.size(), labels.count - 1));
  const MachineInfo identity = MachineIdentity.get();
  const MachineCounters counts = Counters.get();

  page.Embed("MenuInfo", ID_FIRMWARE);
  DeclareVersions(page, labels, versions);
  page.Add(ID_SERIAL_NUMBER, "Manufacturing ID: " + identity.manufacturingId,
           UI_LEFT | UI_FONT_BIG | UI_LEVEL(levelTWAdministrator), {1.5, afterLast});
  page.Add(ID_ORDER_NUMBER, "Serial number - Order ID: " + identity.orderNumber, forAdmins, next);
  page.Add(labels[static_cast<int>(versions.size())], fmt::format("System ID: {}", SystemId()), text, next);
  page.Add(ID_INST_DATE, "Installation date: " + TIME_Format(timeDateLongYear, identity.installationDate),
           forAdmins, next);
  for (const Counter& counter : counters) {
    if (counter.id == ID_CAPPING_MOTION && !ModelIs(models::withLegacyCapping)) continue;
    page.Add(counter.id, fmt::format("{}: {}", counter.name, counter.text(counts)), forAdmins, next);
  }
  page.Add(ID_SOFTWAREUPDATE, "Upgrade firmware", button, {6, 0, 2, 1});
  page.Add(ID_PARAMETERS_RESTORE, "Restore parameters", button, {6, 8, 2, 1});
  page.Add(ID_PARAMETERS_BACKUP, "Backup parameters", button, {6, 9, 2, 1});
}

void UI_PAGE_Info_Firmware::Refresh(bool /*timerTick*/) {
  const auto stick = UsbStick::Find();
  Show(stick.has_value(), {ID_PARAMETERS_BACKUP});
  Show(stick && !stick->List(backupPatterns).empty(), {ID_PARAMETERS_RESTORE});
  Show(stick && !stick->List(installerPatterns).empty(), {ID_SOFTWAREUPDATE});
}

bool UI_PAGE_Info_Firmware::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_SOFTWAREUPDATE, atOnce, Install},
      {ID_PARAMETERS_BACKUP, atOnce, BackUp},
      {ID_PARAMETERS_RESTORE, atOnce, Restore},
      {ID_SERIAL_NUMBER, atOnce, [] { EditText(&MachineInfo::manufacturingId, "Manufacturing ID"); }},
      {ID_ORDER_NUMBER, atOnce, [] { EditText(&MachineInfo::orderNumber, "Serial/Order number"); }},
      {ID_INST_DATE, atOnce, EditInstallationDate},
      {FromTo(ID_POWER_CYCLES, ID_PRINTED_METERS), atOnce, ResetCounter},
  };
  return RunCommand(command, table);
}
