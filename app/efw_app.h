#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/boot.h"
#include "frameworklib/core/app.h"
#include "model/inks.h"
#include "model/machine_info.h"
#include "model/parameters.h"
#include "model/records/climate_log.h"
#include "model/records/counters.h"
#include "model/records/events.h"
#include "model/records/head_history.h"
#include "model/records/printed_jobs.h"
#include "model/words/machine_state.h"
#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

/// The program's application object. It chooses the machine's model, runs the panel, stops the machine when
/// an error comes, and tells which files belong into a backup.
class EfwApp final : public TWFapp {
 public:
  /// `termination` is set when the system asks the program to end.
  explicit EfwApp(plat::Event& termination);

  /// Runs the panel until the operator closes it or `termination` is set. Then brings the machine to rest,
  /// and returns the program's exit code.
  int Run() override;
  void BootThread() override;
  /// Creates the application's parameters. Then lets the machine's other programs read the parameters by
  /// their names, also those of the framework.
  void CreateParameters() override;

  /// Answers an error that was raised. Called on the thread that has raised the error. This can be the
  /// automation cycle, so this function waits for nothing. An error that stops the machine (see StopsMachine)
  /// goes to machine control and into the event log. An error with the flag errorFiltered does not stop the
  /// machine, but ends remote mode. Returns true, so the panel shows every error.
  bool SetError(const TWFerrorEvent& event) override;
  /// Stops the machine when any of the program's threads has failed, before the crash screen appears (see
  /// CRASH_Install).
  static void CrashCallback();

  /// Returns the files of a backup: the parameters and the program's data files. The maker's accounts are not
  /// among them, so they stay on their machine.
  [[nodiscard]] std::vector<TWFbackupEntry> BackupList() const override;
  /// Returns data files that this version of the program puts into no backup. The backups of other versions
  /// can hold them, and a restore then writes them.
  [[nodiscard]] std::vector<std::string> OtherDataFiles() const override;
  /// Gives the name for the file of a new backup, and the two extensions that a backup's file can have. A new
  /// backup gets the first of them.
  void GetBackupName(std::string& name, std::string& extensions) const override;
  /// Restores the selected files of a backup, or all for an empty selection, and then builds the panel's page
  /// anew. The caller then has the program start again, which ends a running job. The web page restores a
  /// selection of files, and this is refused while a job runs. The pages of the panel restore all files, also
  /// during a job.
  TWFrestoreResult RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                 std::string& message) override;

  /// A name of this machine, by which its backups differ from those of other machines of the same model. May
  /// be empty.
  plat::Guarded<std::string> backupName;

  // EfwApp also offers the functions that handle the machine's state and data, such as EfwApp::LogEvent. The
  // functions themselves stand in model/, because lower folders than app/ use them as well. Only EfwApp
  // itself uses the names below. All other classes call the functions in model/ directly.
  static constexpr auto& SetMachineState = ::SetMachineState;
  static constexpr auto& LogEvent = ::LogEvent;
  static constexpr auto& AppendEvent = ::AppendEvent;
  static constexpr auto& ReadEventLog = ::ReadEventLog;
  static constexpr auto& SaveEventList = ::SaveEventList;
  static constexpr auto& LoadCounters = ::LoadCounters;
  static constexpr auto& SaveCounters = ::SaveCounters;
  static constexpr auto& SaveInfo = ::SaveInfo;
  static constexpr auto& LoadInks = ::LoadInks;
  static constexpr auto& LoadHeads = ::LoadHeads;
  static constexpr auto& GetPrintJobs = ::GetPrintJobs;
  static constexpr auto& AppendEnvLog = ::AppendEnvLog;
  static constexpr auto& ReadEnvLog = ::ReadEnvLog;
  static constexpr auto& AppendHeadTemp = ::AppendHeadTemp;
  static constexpr auto& ReadHeadTemp = ::ReadHeadTemp;

  void SaveWaitingFiles() override;

 private:
  [[nodiscard]] bool IsDamagedDataFile(std::string_view path, std::string_view content) const override;
  /// Has the running program take over the files that a restore has replaced. `restored` has their paths. The
  /// caller holds LockDataFiles().
  void ReloadDataFiles(const std::vector<std::string>& restored) override;
  /// Finds out the machine's model, and sets ModelIndex and the machine's name.
  void ChooseModel();
  /// Brings the machine to rest, saves what has to be saved, and stops what the boot thread has started.
  /// `panelResult` is the RunResult with which the panel has ended.
  void ShutDown(int panelResult);

  plat::Event& termination_;
  std::optional<ParameterCatalogue> catalogue_;  ///< the parameters, once CreateParameters was called
  Boot boot_;
};
