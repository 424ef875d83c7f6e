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

/// The print engine's application object.
class EfwApp final : public TWFapp {
 public:
  explicit EfwApp(plat::Event& termination);

  /// Runs the panel until the operator closes it or `termination` is set, then brings the machine to rest.
  int Run() override;
  void BootThread() override;
  void CreateParameters() override;

  /// Stops the machine for a raised error and records the error, on the raising thread: it waits for nothing.
  /// The panel shows all errors.
  bool SetError(const TWFerrorEvent& event) override;
  /// Stops the machine after a fault of any thread, before the crash screen.
  static void CrashCallback();

  /// The parameters and the program's data files. The maker's accounts stay on the machine.
  [[nodiscard]] std::vector<TWFbackupEntry> BackupList() const override;
  [[nodiscard]] std::vector<std::string> OtherDataFiles() const override;
  void GetBackupName(std::string& name, std::string& extensions) const override;
  /// Also shows the page anew. Refuses a selection while a job runs.
  TWFrestoreResult RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                 std::string& message) override;

  /// Tells this machine's backups from those of others of its model; may be empty.
  plat::Guarded<std::string> backupName;

  // The machine's state and data, which lie in model/ for the folders that can't see this class.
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
  void ReloadDataFiles(const std::vector<std::string>& restored) override;
  void ChooseModel();
  void ShutDown(int panelResult);

  plat::Event& termination_;
  std::optional<ParameterCatalogue> catalogue_;
  Boot boot_;
};
