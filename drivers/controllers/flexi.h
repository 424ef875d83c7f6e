#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "drivers/field_driver.h"

/// The safety controller with its 8 modules, 7 FlexiLoop chains and the safety circuits of the external
/// devices 2 to 7. It does the safety logic itself: the driver only tells its state and passes outputs on.
///
/// Axis inputs: "Global EMCY", "Restart Enabled", "FlexiLine Status", "FlexiLine Teach Required", "Pause
/// request", "Operational", and the whole status bytes "Dev2" to "Dev7", "Module 1" to "Module 8" and
/// "FlexiLoop 1" to "FlexiLoop 7". Axis outputs: "Machine is Wide" and "Media feeding".
///
/// "Teach" keeps its caller for 500 ms, so it is not for the cycle. The answer to "Status" is 1 when modules
/// and chains are well, else 0, followed by the operator's texts; they may be of two different cycles.
class FLEXI : public FieldDriver {
 public:
  static std::shared_ptr<FLEXI> Create(std::string_view name, int id, std::string_view address);
  FLEXI(std::string_view name, int id, std::string_view address);

  using TWFdrv::BindAxisInput, TWFdrv::BindAxisOutput;
  void BindAxisInput(int axis, std::string_view name, TWFflag& variable) override;
  void BindAxisOutput(int axis, std::string_view name, TWFflag& variable) override;
  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  int InitDevice() override;
  void ReadProcessData() override;
  void Process() override { hasCycled_ = true; }

 private:
  static constexpr int inputCount = 64;

  void DescribeDevices(int first, int last);
  [[nodiscard]] bool BindStatusByte(std::string_view name, TWFflag& variable);
  void Teach();
  void SetInputMessage(int input, std::string_view text);
  bool TellStatus(TWFanswer& answer) const;

  ACC_IMAGE inputs_, line_, modules_, chains_, outputs_, lineCommands_;

  struct BoundByte {
    TWFflag* variable;
    const ACC_IMAGE* image;
    ACC_FIELD field;
  };
  std::vector<BoundByte> boundBytes_;
  plat::Guarded<std::array<std::string, inputCount>> inputMessages_;  ///< shown while the input is off
  plat::Shared<bool> hasCycled_ = false;
};
