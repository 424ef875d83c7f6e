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
/// The only key of SetConfig is "ConfigFile" {file}, the inverter's dictionary.
class M200 : public InverterDrive {
 public:
  static std::shared_ptr<M200> Create(std::string_view name, int id, std::string_view address);
  M200(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Resets the inverter's fault. The caller waits 200 ms for that.
  bool ResetFault() override;
  /// Returns true from the request of a jog until the motor stands. `axis` does not count, as there is only
  /// one motor.
  [[nodiscard]] bool IsJogging(int axis) const override;
  using TWFdrv::IsJogging;

  int InitDevice() override;
  void ReadProcessData() override;
  void Process() override;

 private:
  /// The states of a jog. In `jogWaitReset` the inverter is being reset.
  enum class State { idle, jogStart, jogWaitReset, jogWaitRelease, jogWaitEnd, jogEnd };

  /// Returns the names of the inverter's parameters.
  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  /// Resets the inverter and writes the settings that the driver relies on.
  void SetUpObjects();
  /// Reads the version of the inverter's firmware into `version`.
  void ReadVersion();
  /// Writes the dictionary into an inverter that notes another name, and has the inverter save that. Returns
  /// a TWFinitResult.
  [[nodiscard]] int UpdateDictionary();
  /// Reads the motor's rated frequency and speed.
  void ReadRating();

  /// Does one cycle's work of a jog, from its request until the motor stands.
  void RunJog();
  // StartJog, WaitForReset and WaitForRelease each do one cycle's work in one state of the jog.
  void StartJog();
  void WaitForReset();
  void WaitForRelease();
  /// Sends the inverter the axis's jog speed as a frequency, and the direction.
  void SendJogSpeed();

  ACC_IMAGE &status_ = received_[0], &inputs_ = received_[1], &commands_ = sent_[0], &outputs_ = sent_[1];
  TimedState<State> state_;
  DriveDictionary dictionary_;
  // The motor's rating, by which speeds become frequencies. Both values stay above 0, because they are also
  // divisors.
  std::int64_t ratedFrequency_ = 5000;  ///< in 0.01 Hz, like the speed words
  std::int64_t ratedSpeed_ = 20'000;    ///< in 0.1 revolutions per minute
};
