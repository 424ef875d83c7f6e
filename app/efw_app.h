#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/exchange/share.h"
#include "model/parameters.h"
#include "platform/shared.h"
#include "platform/wait.h"

/// The print engine's application object.
class EfwApp final : public TWFapp {
 public:
  explicit EfwApp(plat::Event& termination);

  /// Runs the panel until the operator closes it or `termination` is set.
  int Run() override;
  /// Loads the machine's data, shows the first page, and starts what serves other programs.
  void BootThread() override;
  void CreateParameters() override;

  /// Logs every raised error, on the raising thread.
  bool SetError(const TWFerrorEvent& event) override;

  /// The parameters and the program's data files. The maker's accounts stay on the machine.
  [[nodiscard]] std::vector<TWFbackupEntry> BackupList() const override;
  [[nodiscard]] std::vector<std::string> OtherDataFiles() const override;
  void GetBackupName(std::string& name, std::string& extensions) const override;
  /// Also shows the page anew.
  TWFrestoreResult RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                 std::string& message) override;

  /// Tells this machine's backups from those of others of its model; may be empty.
  plat::Guarded<std::string> backupName;

 private:
  void ReloadDataFiles() override;
  void LoadParameters();
  void ChooseModel();
  void StartServers();

  plat::Event& termination_;
  plat::Shared<int> channel_ = 0;
  std::optional<ParameterCatalogue> catalogue_;
  TWFshare exchange_;
};
