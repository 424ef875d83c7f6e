#include "drivers/controllers/impact67.h"

#include <utility>

#include "platform/text.h"

namespace {

constexpr int channelCount = 16;
constexpr DeviceObject deviceName{0x1008, 0, 15}, softwareVersion{0x100A, 0, 4};
/// The module's status. The whole byte is 0 while the module is well. One of its bits tells that the supply
/// of the actuators is too low.
constexpr ACC_FIELD moduleStatus = ACC_FIELD::Byte(0), supplyIsLow = ACC_FIELD::Bit(2);

constexpr io::Row ioRows[] = {
    io::Title("Inputs"),  io::Received(1), io::Run(channelCount, io::Bit("D.IN:{}")),
    io::Title("Outputs"), io::Sent(1),     io::Run(channelCount, io::Bit("D.OUT:{}")),
};

constexpr int lowSupply = 0x3320;  // the code of the emergency "Actuator power supply too low"
constexpr unsigned errorFlags = errorHexSubCodes | errorContinueButton;
constexpr TWFerrorRow errorRows[] = {
    {0x1000, "$u|Generic error", errorFlags},
    {0x2100, "$u|Input power overcurrent", errorFlags},
    {0x2320, "$u|Output short circuit", errorFlags},
    {0x3120, "$u|Input voltage too low", errorFlags},
    {lowSupply, "$u|Actuator power supply too low", errorFlags},
};

/// Answers with the text for the emergency `code`. Returns false when `code` is 0, which stands for no
/// emergency.
[[nodiscard]] bool TellText(TWFanswer& answer, int code) {
  answer.Set({TWFdrv_TableText(errorRows, code)});
  return code != 0;
}

/// Returns true for the modules that have no inputs.
[[nodiscard]] bool HasOnlyOutputs(std::string_view deviceName) {
  return plat::equal_ignoring_case(deviceName, "IMPACT67 C DO16") ||
         plat::equal_ignoring_case(deviceName, "IMPACT67 C DO8");
}

}  // namespace

std::shared_ptr<IMPACT67> IMPACT67::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<IMPACT67>(name, id, address);
}

IMPACT67::IMPACT67(std::string_view name, int id, std::string_view address)
    : FieldDriver(name, id, address, ACC_DEV::nodeGuarding) {
  device->AddRxPDO(&inputs_);
  device->AddRxPDO(&status_);
  device->AddTxPDO(&outputs_);
  OfferChannels(digitalIn, inputs_);
  OfferChannels(digitalOut, outputs_);
  DescribeIo(ioRows);
  // The first text is the general one. It is only a fallback, because the driver raises no error that
  // `errorRows` lacks.
  RegisterError(errorDriver, "$u|Module error", errorFlags);
  for (const TWFerrorRow& row : errorRows) RegisterError1(errorDriver, row.subCode, row.text, row.flags);
}

int IMPACT67::InitDevice() {
  const std::string name = ReadText(deviceName).value_or("");
  version.set(name + " V" + ReadText(softwareVersion).value_or(""));
  // The settings below are for modules with inputs. Any other module keeps its own settings for the process
  // data.
  if (HasOnlyOutputs(name)) return initReady;

  // The module sends its status in its sixth process-data object. This object gets the identifier that the
  // second object has by default, so the driver receives it as the second. ConfigurePDOs adds the module's
  // node number to each identifier. With an event time of 0 the module sends these objects only when their
  // data change.
  using Row = ACC_DEV::PdoCommunication;
  constexpr int onChange = 255;  // the transmission type of an object that is sent when its data change
  const Row rows[] = {
      {.kind = Row::nodeTransmits,
       .number = 1,
       .cobId = 0x180,
       .transmissionType = onChange,
       .inhibitTime = inhibitTime_,
       .eventTime = 0},
      {.kind = Row::nodeTransmits,
       .number = 6,
       .cobId = 0x280,
       .transmissionType = onChange,
       .inhibitTime = inhibitTime_,
       .eventTime = 0},
  };
  return device->ConfigurePDOs(rows) ? initReady : initFailed;
}

bool IMPACT67::SetConfig(std::string_view name, TWFvalues values) {
  static constexpr ConfigKey keys[] = {{"DI Inhibit Time", Member<&IMPACT67::inhibitTime_>}};
  return ConfigureOrIgnore(keys, name, values);
}

bool IMPACT67::GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) {
  static constexpr InfoKey keys[] = {
      {infoErrorMessage, [](IMPACT67& self, TWFanswer& text) { return TellText(text, self.shownError_); }},
      {infoWarningMessage,
       [](IMPACT67& self, TWFanswer& text) { return TellText(text, self.shownWarning_); }},
  };
  return Answer(keys, name, arguments, answer).value_or(false);
}

void IMPACT67::ReadProcessData() {
  // Here an "emergency" is a message in which the module reports a fault of its own. The machine's emergency
  // stop has nothing to do with it. The code is 0 while the module reports no fault.
  const int code = device->emergency.get().code;
  // An emergency is raised only once while it lasts. When the module reports another one, or none, the last
  // one is over. It is forgotten here, so that it is raised again if it comes back.
  if (code != raisedEmergency_) raisedEmergency_ = 0;
  // `fault_` is the present fault. While there is one, no further fault is raised. A low supply is left to
  // Process, because it only counts when it lasts. Codes without a text are not known to the driver.
  if (code == 0 || fault_ != 0 || code == lowSupply || TWFdrv_TableText(errorRows, code).empty()) return;
  // Process clears `fault_` in each cycle in which the supply is not too low. It also clears `shownError_`
  // while the module's status says that the module is well, and this status can arrive later than the
  // emergency. So both are set here again while the emergency lasts, but the error is raised only once.
  shownError_ = fault_ = code;
  if (std::exchange(raisedEmergency_, code) != code) SetError(errorDriver, code);
}

void IMPACT67::Process() {
  constexpr int supplyPatienceMs = 3000;
  if (status_.IsSet(supplyIsLow)) {
    // While the supply is low, GetInfo tells that as a warning. When this lasts for 3 s and no other fault is
    // present, the low supply is also raised as an error. `fault_` then keeps the driver from raising this
    // error again.
    shownWarning_ = lowSupply;
    if (fault_ == 0 && supplyTimer_.Tick(supplyPatienceMs)) SetError(errorDriver, fault_ = lowSupply);
  } else {
    // This also clears a fault from an emergency, because nothing else clears it when the emergency is over.
    // While the emergency lasts, ReadProcessData notes the fault again in each cycle.
    fault_ = 0;
    supplyTimer_.Reset();
  }
  const bool isWell = !status_.IsSet(moduleStatus);  // the whole status byte is 0
  if (isWell) shownError_ = shownWarning_ = 0;
  axes[0].ready = isWell;
}
