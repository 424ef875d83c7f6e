#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "drivers/field_driver.h"

/// The driver of the safety controller, which watches the emergency buttons, the covers, up to 7 safety
/// chains (FlexiLoop) and the safety circuits of up to six external devices, such as a dryer. A safety chain
/// is a cable that links several safety nodes. The external devices have the numbers 2 to 7, and are linked
/// to the controller by its safety bus (Flexi Line). The controller has up to 8 modules and does the safety
/// logic itself. The driver only shows what the controller reports, and passes the program's outputs on.
///
/// BindAxisInput takes the names "Global EMCY", "Restart Enabled", "FlexiLine Status", "FlexiLine Teach
/// Required", "Pause request" and "Operational". With the names "Dev2" to "Dev7", "Module 1" to "Module 8"
/// and "FlexiLoop 1" to "FlexiLoop 7" the variable gets a whole status byte. BindAxisOutput takes "Machine is
/// Wide" and "Media feeding".
///
/// SetConfig has the command "Teach" and the setting "Input message", which are explained at Teach and
/// SetInputMessage. GetInfo answers "Version" with the version of the controller's program, and "Status" as
/// TellStatus says.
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
  /// Binds the variable to the whole status byte of an external device ("Dev2" to "Dev7"), of a module or of
  /// a safety chain. Returns false when `name` names none of these.
  [[nodiscard]] bool BindStatusByte(std::string_view name, TWFflag& variable);
  /// Makes the controller learn which units are on its safety bus now. The start-up page offers this. Takes
  /// 500 ms, so the automation cycle must not call this function.
  void Teach();
  /// Sets the text that the answer to "Status" contains while an input is off. A cover's input, for example,
  /// is off while the cover is open. `input` counts from 1.
  void SetInputMessage(int input, std::string_view text);
  /// Answers "Status". The first value is 1 when all modules and chains work, else 0. Texts for the operator
  /// follow: first the failures of modules and chains, then the messages of the inputs that are off. The
  /// texts may stem from two different cycles, because the cycle takes new data meanwhile.
  bool TellStatus(TWFanswer& answer) const;

  /// The process data. `line_` holds the state of the safety bus (Flexi Line) and a status byte for each
  /// external device. `modules_` and `chains_` hold a status byte for each module and each safety chain.
  /// `lineCommands_` is what the program tells the safety bus.
  ACC_IMAGE inputs_, line_, modules_, chains_, outputs_, lineCommands_;

  /// A variable that gets a whole status byte in each cycle. The driver copies these bytes itself, because
  /// its base copies only single bits and analog words of the process data.
  struct BoundByte {
    TWFflag* variable;
    const ACC_IMAGE* image;
    ACC_FIELD field;
  };
  std::vector<BoundByte> boundBytes_;
  /// The message of each input, which the answer to "Status" contains while the input is off. Empty for an
  /// input without a message.
  plat::Guarded<std::array<std::string, inputCount>> inputMessages_;
  /// False until the first cycle has run. Before that, no process data have been taken.
  plat::Shared<bool> hasCycled_ = false;
};
