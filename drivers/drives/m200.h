#pragma once

#include <cstdint>
#include <memory>

#include "drivers/drives/drive_dictionary.h"
#include "drivers/drives/inverter_drive.h"
#include "drivers/timed_state.h"

/// A Unidrive M200 inverter, with speeds in revolutions per minute. It has 4 digital inputs, 2 analog inputs
/// and one output of each kind.
///
/// While a jog is held, an inverter that is not healthy is reset again and again until it starts; one that
/// fails after that ends the jog. ResetFault keeps its caller for 200 ms.
class M200 : public InverterDrive {
 public:
  static std::shared_ptr<M200> Create(std::string_view name, int id, std::string_view address);
  M200(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool ResetFault() override;
  /// True until the motor stands, whichever axis is asked for.
  [[nodiscard]] bool IsJogging(int axis) const override;
  using TWFdrv::IsJogging;

  int InitDevice() override;
  void ReadProcessData() override;
  void Process() override;

 private:
  enum class State { idle, jogStart, jogWaitReset, jogWaitRelease, jogWaitEnd, jogEnd };

  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  void SetUpObjects();
  void ReadVersion();
  [[nodiscard]] int UpdateDictionary();
  void ReadRating();

  void RunJog();
  void StartJog();
  void WaitForReset();
  void WaitForRelease();
  void SendJogSpeed();

  ACC_IMAGE &status_ = received_[0], &inputs_ = received_[1], &commands_ = sent_[0], &outputs_ = sent_[1];
  TimedState<State> state_;
  DriveDictionary dictionary_;
  // The motor's rating; above 0.
  std::int64_t maxHz_ = 5000;     ///< 0.01 Hz, as the speed words are
  std::int64_t maxRpm_ = 20'000;  ///< 0.1 revolutions per minute
};
