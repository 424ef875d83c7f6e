#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "drivers/field_driver.h"

/// The driver of the safety controller, which watches the emergency buttons, the covers, up to 7 safety
/// chains (FlexiLoop) and the safety circuits of the external devices 2 to 7. The controller has up to 8
/// modules and does the safety logic itself. The driver only shows what the controller reports, and passes
/// the program's outputs on.
///
/// BindAxisInput takes the names "Global EMCY", "Restart Enabled", "FlexiLine Status", "FlexiLine Teach
/// Required", "Pause request" and "Operational". With the names "Dev2" to "Dev7", "Module 1" to "Module 8"
/// and "FlexiLoop 1" to "FlexiLoop 7" the variable gets a whole status byte. BindAxisOutput takes "Machine is
/// Wide" and "Media feeding".
///
/// SetConfig has the keys "Teach" and "Input message", which are explained at Teach and SetInputMessage.
/// GetInfo answers "Version" with the version of the controller's program, and "Status" as TellStatus says.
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
  /// Notes that a cycle has run. From then on "Status" is answered from the process data.
  void Process() override { hasCycled_ = true; }

 private:
  static constexpr int inputCount = 64;  ///< the controller's digital inputs

  /// Names the status bits of the external devices `first` to `last` for the monitors, in a section of their
  /// own.
  void DescribeDevices(int first, int last);
  /// Binds a whole status byte to the variable. Returns false when `name` is not the name of one.
  [[nodiscard]] bool BindStatusByte(std::string_view name, TWFflag& variable);
  /// Has the controller learn which units are on its safety bus now. Takes 500 ms, so the automation cycle
  /// must not call this function.
  void Teach();
  /// Sets the text that "Status" lists while an input is off, such as that of an open cover. `input` counts
  /// from 1.
  void SetInputMessage(int input, std::string_view text);
  /// Answers "Status". The first value is 1 when all modules and chains work, else 0. Texts for the operator
  /// follow: first the failures of modules and chains, then the messages of the inputs that are off. The
  /// texts may stem from two different cycles, because the cycle takes new data meanwhile.
  bool TellStatus(TWFanswer& answer) const;

  /// The process data. `line_` is the state of the safety bus (Flexi Line) and of the external devices, and
  /// `lineCommands_` what the program tells the safety bus.
  ACC_IMAGE inputs_, line_, modules_, chains_, outputs_, lineCommands_;

  /// A variable that gets a whole status byte in each cycle. The driver copies these bytes itself, because
  /// its base copies only single bits and analog words of the process data.
  struct BoundByte {
    TWFflag* variable;
    const ACC_IMAGE* image;
    ACC_FIELD field;
  };
  std::vector<BoundByte> boundBytes_;
  plat::Guarded<std::array<std::string, inputCount>> inputMessages_;  ///< an empty text: no message
  /// False until the first cycle has run. Before that, no process data have been taken.
  plat::Shared<bool> hasCycled_ = false;
};
