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
#include "model/words/job_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/kit/usb_stick.h"
#include "platform/clock.h"

namespace {

// Updates, backups and restores, by way of a USB stick.

/// Patterns for the names of the files that the page offers to install or to restore.
const std::initializer_list<std::string_view> installerPatterns = {"TW VXK*.exe", "TW-CalorX-*.exe",
                                                                   "Navigo-*.exe"};
const std::initializer_list<std::string_view> backupPatterns = {"*.vxx", "*.vxbk"};

/// A file on the stick that the operator has chosen.
struct ChosenFile {
  std::string name, path;
};

/// Returns true when no job runs. Otherwise tells the operator why his touch does nothing.
bool IsIdle() {
  if (!JobRuns()) return true;
  EfwPanelApi::ShowMessage("Printer is not idle!");
  return false;
}

/// Lets the operator choose one of the stick's files whose names match `patterns`, and then confirm his
/// choice. The list opens at `button`, and the name of the chosen file is appended to `question`. Returns
/// nothing when he chooses or confirms no file, or when the stick is gone. Also returns nothing while a job
/// runs, because the caller ends the program, or stops the unit through which print data can come.
std::optional<ChosenFile> ChooseFile(std::initializer_list<std::string_view> patterns, ControlId button,
                                     const char* title, const char* question) {
  const auto stick = UsbStick::Find();
  if (!stick || !IsIdle()) return std::nullopt;
  const std::vector<std::string> names = stick->List(patterns);
  const auto index = EfwPanelApi::AskChoice(title, names, button);
  if (!index || !EfwPanelApi::AskYesNo(question + names[*index])) return std::nullopt;
  if (!IsIdle()) return std::nullopt;  // a job may have begun during the questions
  return ChosenFile{names[*index], stick->Path(names[*index])};
}

/// Sends an installer over the network to the Navigo unit, a device of its own through which print data can
/// come. Tells the operator when that has failed.
void SendToNavigo(const std::string& path) {
  switch (WorkWithoutFeed([&] { return SendPackageToNavigo(path); })) {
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

/// Answers "Upgrade firmware". A package for the Navigo unit is sent to that unit. The program can't install
/// any other package by itself. So it copies the package and ends. A script that somebody has set up for this
/// can then install the copy (see docs/machine.md, exit code 1).
void Install() {
  const auto file =
      ChooseFile(installerPatterns, ID_SOFTWAREUPDATE, "Select installation package", "Installing ");
  if (!file) return;
  // A package whose name contains "Navigo", with a large or a small N, is for the Navigo unit.
  if (file->name.find("avigo") != std::string::npos) return SendToNavigo(file->path);
  TWFlogger::Printf(MainAppLog(), "Copying %s", file->path.c_str());
  if (!WorkWithoutFeed([&] { return HandOverPackage(file->path); })) {
    return EfwPanelApi::ShowMessage("The package cannot be copied!");
  }
  // With `installWanted` the program ends with the exit code 1. By this code the script for the installation
  // can see that there is a package to install.
  ThePanel->EndModal(TWFpanelApi::installWanted);
}

/// Writes a backup to the stick. Returns only when everything is there, because the operator may pull the
/// stick as soon as he reads that the backup is done. Returns false when the backup can't be written.
bool WriteBackup(const std::string& path, std::string_view bytes) {
  if (!BACKUP_WriteFile(path, bytes)) return false;
  SYS_FlushVolume(path);
  return true;
}

/// Answers "Backup parameters": writes a backup to the stick, and tells the operator how complete it is.
void BackUp() {
  const std::int64_t now = plat::now().seconds;
  const std::string name =
      UsbStick::PlainName(fmt::format("{} {} {}.vxbk", MachineIdentity.get().manufacturingId,
                                      TIME_Format(timeFileDate, now), TIME_Format(timeHourMinute, now)));
  const auto stick = UsbStick::Find();
  constexpr bool withAccounts = true;
  const TWFpackedBackup backup = TheApp->BackupParameters(withAccounts);
  const bool isWritten =
      stick && WorkWithoutFeed([&] { return WriteBackup(stick->Path(name), backup.bytes); });
  if (!isWritten) return EfwPanelApi::ShowMessage("Backup failed!");
  // The message names one file: the first that holds older values, or else the first that is damaged. Its
  // text is the same for both.
  if (const auto& files = backup.outdated.empty() ? backup.damaged : backup.outdated; !files.empty()) {
    return EfwPanelApi::ShowMessage(
        fmt::format("Backup done, but not of the latest values!|Cannot save file|{}", files.front()));
  }
  // Files are left out when they cannot be read or are too large, for example. The backup holds all others.
  if (backup.leftOut.empty()) return EfwPanelApi::ShowMessage("Backup done.");
  EfwPanelApi::ShowMessage(
      fmt::format("Backup done.|Files left out: {}|{}", backup.leftOut.size(), backup.leftOut.front()));
}

/// Answers "Restore parameters". After a restore the panel ends, because the program starts anew with the
/// restored files.
void Restore() {
  const auto file = ChooseFile(backupPatterns, ID_PARAMETERS_RESTORE, "Select file to restore",
                               "Restoring parameters from ");
  if (!file) return;
  std::string message;
  // The empty selection stands for all files of the backup.
  const TWFrestoreResult result =
      WorkWithoutFeed([&] { return TheApp->RestoreBackup(file->path, {}, message); });
  if (EfwPanelApi::AcceptRestore(result, message)) ThePanel->EndModal(TWFpanelApi::dataRestored);
}

// The identity of the machine, which the operator can edit on this page.

/// Changes the machine's identity by the function `change`, saves it and shows it.
void ChangeIdentity(const auto& change) {
  MachineIdentity.with(change);
  SaveInfo();
  Redisplay();
}

/// Lets the operator edit one of the texts of the machine's identity.
void EditText(std::string MachineInfo::*text, const char* title) {
  TWFparm entry("", MachineIdentity.get().*text, nullptr, 0);
  if (!ThePanel->ShowKeyboard(title, entry, /*password=*/false)) return;
  ChangeIdentity([&](MachineInfo& info) { info.*text = entry.GetText(); });
}

/// Lets the operator type the date on which the machine was installed.
void EditInstallationDate() {
  TWFparm entry("", "", nullptr, 0, "%D");
  if (!ThePanel->ShowKeyboard("Installation date", entry, /*password=*/false)) return;
  auto midnight = static_cast<std::int64_t>(entry.GetDouble());
  // The entry arrives as the local midnight at which the typed day begins, or as 0 for "no date". But the
  // panel computer shows dates in UTC, where it can still be the day before at that moment. So on the panel
  // computer, where WriteFilter_EmbeddedEdition returns true, the date becomes midnight in UTC.
  if (midnight != 0 && WriteFilter_EmbeddedEdition()) {
    midnight = plat::seconds_of(plat::calendar(midnight, plat::Zone::local), plat::Zone::utc);
  }
  // The machine's identity keeps the date in 32 bits, which end in the year 2038.
  if (!std::in_range<std::int32_t>(midnight)) return EfwPanelApi::ShowMessage("The date is too late!");
  ChangeIdentity([&](MachineInfo& info) { info.installationDate = static_cast<std::int32_t>(midnight); });
}

// The counters of the machine's life, and the lines that show the versions.

/// A line of the page that shows a counter. A touch on the line asks whether to reset the counter.
struct Counter {
  ControlId id;
  const char* name;
  std::string (*text)(const MachineCounters&);
  void (*reset)(MachineCounters&);
};

/// All counters, in the order of their ids.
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

/// Sets the touched counter to 0 if the operator confirms that.
void ResetCounter(CommandCall call) {
  const Counter& counter = counters[call.which];
  if (!EfwPanelApi::AskYesNo(fmt::format("Reset|'{}'?", counter.name))) return;
  Counters.with(counter.reset);
  SaveCounters();
  Redisplay();
}

/// Declares a line for the version of each part of the software. The program's own version comes first and is
/// the largest. The more versions there are, the smaller are the lines, and at last they stand in two
/// columns.
void DeclareVersions(PageBuilder& page, ControlRun labels, const std::vector<std::string>& versions) {
  constexpr int mostMediumLines = 13, mostLinesInColumn = 18;
  constexpr int top = 49, lineHeight = 18;  // of the two columns, in pixels
  const int count = static_cast<int>(versions.size());
  const std::uint32_t style = UI_LEFT | (count <= mostMediumLines ? UI_FONT_MEDIUM : UI_FONT_SMALL);
  for (int row = 0; row < count; ++row) {
    if (row == 0) {
      page.Add(labels[row], versions[row], UI_LEFT | UI_FONT_BIG, {1.5, 0});
    } else if (count <= mostLinesInColumn) {
      page.Add(labels[row], versions[row], style, {2, afterLast});
    } else {
      // The odd rows stand in the left column, the even ones beside them in the right.
      page.Add(labels[row], versions[row], style,
               {row % 2 == 1 ? 2.0 : 5.0, Pixels(top + lineHeight * ((row - 1) / 2))});
    }
  }
}

}  // namespace

void UI_PAGE_Info_Firmware::Declare(PageBuilder& page) {
  constexpr ControlRun labels = ID_TEXT1.Named("t");  // layout files know these labels by the name "t"
  constexpr std::uint32_t text = UI_LEFT | UI_FONT_MEDIUM, forAdmins = text | UI_LEVEL(levelAdministrator);
  constexpr std::uint32_t button = UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM;
  constexpr PagePlace next{2, afterLast};

  std::vector<std::string> versions = TheApp->Versions();
  // The page has a limited number of labels. One of them is kept for the system's id, which stands below the
  // versions.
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
    // Only these models have a capping that moves. On all others the heads are lowered onto the capping.
    if (counter.id == ID_CAPPING_MOTION && !ModelIs(models::withLegacyCapping)) continue;
    page.Add(counter.id, fmt::format("{}: {}", counter.name, counter.text(counts)), forAdmins, next);
  }
  page.Add(ID_SOFTWAREUPDATE, "Upgrade firmware", button, {6, 0, 2, 1});
  page.Add(ID_PARAMETERS_RESTORE, "Restore parameters", button, {6, 8, 2, 1});
  page.Add(ID_PARAMETERS_BACKUP, "Backup parameters", button, {6, 9, 2, 1});
}

/// Shows the buttons for what can be done with the stick that is plugged in now.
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
