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
  /// `argument` is that of `./run`, as "-vx3". Without a display the panel is drawn in memory.
  explicit SimulatedRun(const std::string& argument = "-window", const std::string& display = {});
  ~SimulatedRun();

  /// Asks the script to end, as Ctrl-C does. True when it did so without complaint.
  bool End();

  /// The same for the program alone: the machine is left to itself until the end of the run. True when the
  /// program has ended within a minute.
  [[nodiscard]] bool EndProgram();

  [[nodiscard]] bool ServesItsPanel() const;
  /// In pixels of the 800 x 600.
  void Press(int x, int y) const;
  void Release(int x, int y) const;
  void Tap(int x, int y) const;
  /// The button of the start-up page, which only answers in state 1. True once the homing has begun.
  [[nodiscard]] bool Initialize() const;

  /// Whether machine control has started in the folder of that model.
  [[nodiscard]] bool HasStarted(int model) const;
  [[nodiscard]] bool HasLogged(std::string_view part) const;
  /// Of the machine, as the panel tells it.
  [[nodiscard]] bool IsReady() const;

  // The machine, at the simulator's terminal.
  void Do(std::string_view line) const;
  /// Of the plant.
  [[nodiscard]] double Value(std::string_view name) const;

  /// The program's process; 0 while there is none.
  [[nodiscard]] int ProgramId() const;
  /// Lets the program's thread of that name fail, which nothing in the program helps with. False when there
  /// is none.
  [[nodiscard]] bool LetFail(std::string_view thread) const;

  const TemporaryFolder folder;

 private:
  const ReservedPort web_, commands_, processData_, modbus_;
  std::unique_ptr<plat::Child> script_;
};
