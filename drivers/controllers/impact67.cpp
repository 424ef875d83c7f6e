#include "drivers/controllers/impact67.h"

#include <utility>

#include "platform/text.h"

namespace {

constexpr int channelCount = 16;
constexpr ACC_FIELD moduleStatus = ACC_FIELD::Byte(0), supplyIsLow = ACC_FIELD::Bit(2);

constexpr io::Row ioRows[] = {
    io::Title("Inputs"),  io::Received(1), io::Run(channelCount, io::Bit("D.IN:{}")),
    io::Title("Outputs"), io::Sent(1),     io::Run(channelCount, io::Bit("D.OUT:{}")),
};

constexpr int lowSupply = 0x3320;
constexpr unsigned errorFlags = errorHexSubCodes | errorContinueButton;
constexpr TWFerrorRow errorRows[] = {
    {0x1000, "$u|Generic error", errorFlags},
    {0x2100, "$u|Input power overcurrent", errorFlags},
    {0x2320, "$u|Output short circuit", errorFlags},
    {0x3120, "$u|Input voltage too low", errorFlags},
    {lowSupply, "$u|Actuator power supply too low", errorFlags},
};

[[nodiscard]] bool TellText(TWFanswer& answer, int code) {
  answer.Set({TWFdrv_TableText(errorRows, code)});
  return code != 0;
}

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
  RegisterError(errorDriver, "$u|Module error", errorFlags);
  for (const TWFerrorRow& row : errorRows) RegisterError1(errorDriver, row.subCode, row.text, row.flags);
}

int IMPACT67::InitDevice() {
  const std::string name = ReadText({0x1008, 0, 15}).value_or("");
  version.set(name + " V" + ReadText({0x100A, 0, 4}).value_or(""));
  if (HasOnlyOutputs(name)) return initReady;

  // The module sends its status in its sixth process-data object. That gets the default identifier of the
  // second, so the driver receives it as its second.
  using Row = ACC_DEV::PdoCommunication;
  constexpr int onChange = 255;
  const Row rows[] = {
      {Row::nodeTransmits, 1, 0x180, onChange, inhibitTime_, 0},
      {Row::nodeTransmits, 6, 0x280, onChange, inhibitTime_, 0},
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
  const int code = device->emergency.get().code;
  if (code != raisedEmergency_) raisedEmergency_ = 0;
  // A low supply counts only when it lasts, which Process sees to.
  if (code == 0 || fault_ != 0 || code == lowSupply || TWFdrv_TableText(errorRows, code).empty()) return;
  // Set anew in every cycle: Process takes the module for sound, and clears the error, until the status that
  // goes with the emergency has arrived.
  shownError_ = fault_ = code;
  if (std::exchange(raisedEmergency_, code) != code) SetError(errorDriver, code);
}

void IMPACT67::Process() {
  constexpr int supplyPatienceMs = 3000;
  if (status_.IsSet(supplyIsLow)) {
    shownWarning_ = lowSupply;
    if (fault_ == 0 && supplyTimer_.Tick(supplyPatienceMs)) SetError(errorDriver, fault_ = lowSupply);
  } else {
    fault_ = 0;
    supplyTimer_.Reset();
  }
  const bool isWell = !status_.IsSet(moduleStatus);
  if (isWell) shownError_ = shownWarning_ = 0;
  axes[0].ready = isWell;
}
