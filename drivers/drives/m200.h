#pragma once

#include <cstdint>
#include <memory>

#include "drivers/drives/drive_dictionary.h"
#include "drivers/drives/inverter_drive.h"
#include "drivers/timed_state.h"

/// Drives a Unidrive M200 inverter. Speeds are in revolutions per minute. The inverter has 4 digital inputs,
/// 2 analog inputs, one digital output and one analog output.
///
/// An inverter that is not healthy when a jog begins is reset again and again, until it is healthy or the jog
/// is released. An inverter that fails later ends the jog.
///
/// The only setting of SetConfig is "ConfigFile" {file}, the inverter's dictionary.
class M200 : public InverterDrive {
 public:
  static std::shared_ptr<M200> Create(std::string_view name, int id, std::string_view address);
  M200(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Resets the inverter's fault, whether or not it has one. The caller waits 200 ms for that. Always returns
  /// true. To be called while the motor stands, because a jog under way would lose its order to run.
  bool ResetFault() override;
  /// Returns true from the request of a jog until the jog has ended: because the motor stands, because the
  /// inverter has failed, or because the motor has taken too long to stop. `axis` does not count, as there is
  /// only one motor.
  [[nodiscard]] bool IsJogging(int axis) const override;
  using TWFdrv::IsJogging;

  /// Resets the inverter's fault, sets up its process data and brings its dictionary up to date. Returns a
  /// TWFinitResult.
  int InitDevice() override;
  /// Copies speed, readiness and fault of the inverter into the words of axis 0. The inverter tells its speed
  /// as a frequency, which is converted to revolutions per minute here.
  void ReadProcessData() override;
  /// Does one cycle's work: raises and logs what the inverter reports, and carries out a requested jog.
  void Process() override;

 private:
  /// The states of a jog. In `jogStart` the motor is started, if the inverter has no fault. In `jogWaitReset`
  /// the inverter's fault is being reset. In `jogWaitRelease` the motor turns, and in `jogWaitEnd` it slows
  /// down after the release. In `jogEnd` the request ends.
  enum class State { idle, jogStart, jogWaitReset, jogWaitRelease, jogWaitEnd, jogEnd };

  /// Returns the names of the inverter's parameters, for dumps and error messages.
  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  /// Resets the inverter and writes the settings that the driver relies on.
  void SetUpObjects();
  /// Reads the version of the inverter's firmware into `version`.
  void ReadVersion();
  /// Writes the dictionary into the inverter and has the inverter save it, together with the dictionary's
  /// name. Does nothing when the inverter already holds this name from an earlier start. Returns a
  /// TWFinitResult.
  [[nodiscard]] int UpdateDictionary();
  /// Reads the motor's rated frequency and speed, by which the driver converts speeds to frequencies. A value
  /// that cannot be read, or is not above 0, leaves the value that the driver has.
  void ReadRating();

  /// Does one cycle's work of a jog, from its request to its end. In the state `idle` Process calls this
  /// function only when a jog is requested.
  void RunJog();
  /// Starts the motor for a jog, or begins to reset an inverter that has a fault.
  void StartJog();
  /// Does one cycle's work while the inverter is being reset before a jog.
  void WaitForReset();
  /// Does one cycle's work while the motor turns: follows the jog speed until the jog is released, or until
  /// the inverter fails.
  void WaitForRelease();
  /// Sends the inverter the axis's jog speed as a frequency, and the direction.
  void SendJogSpeed();

  ACC_IMAGE &status_ = received_[0], &inputs_ = received_[1], &commands_ = sent_[0], &outputs_ = sent_[1];
  TimedState<State> state_;
  DriveDictionary dictionary_;
  // The motor's rating, by which speeds become frequencies. Both values stay above 0, because they are also
  // divisors.
  std::int64_t ratedFrequency_ = 5000;  ///< in 0.01 Hz, like the frequencies in the process data
  std::int64_t ratedSpeed_ = 20'000;    ///< in 0.1 revolutions per minute
};
