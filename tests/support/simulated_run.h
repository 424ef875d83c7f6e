#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/processes/process.h"
#include "support/host/reserved_port.h"
#include "support/host/temporary_folder.h"

/// What `./run` starts once it has built: program and simulator as processes under their script, in real
/// time. They are those of this build, at ports and in a folder of their own, and the panel is worked as a
/// browser does it.
class SimulatedRun {
 public:
  /// `argument` is that of `./run`, as "-vx3".
  explicit SimulatedRun(const std::string& argument = "-window");
  ~SimulatedRun();

  /// Asks the script to end, as Ctrl-C does. True when it did so without complaint.
  bool End();

  [[nodiscard]] bool ServesItsPanel() const;
  /// In pixels of the 800 x 600.
  void Tap(int x, int y) const;
  /// The button of the start-up page, which only answers in state 1. True once the homing has begun.
  [[nodiscard]] bool Initialize() const;

  /// Whether machine control has started in the folder of that model.
  [[nodiscard]] bool HasStarted(int model) const;
  [[nodiscard]] bool HasLogged(std::string_view part) const;
  /// The program's process; 0 while there is none.
  [[nodiscard]] int ProgramId() const;

  const TemporaryFolder folder;

 private:
  const ReservedPort web_, commands_, processData_, modbus_;
  std::unique_ptr<plat::Child> script_;
};
