#include "drivers/legacy/parameter_block.h"

#include "frameworklib/automation/automation.h"

namespace {

constexpr int parameterIndex = 0x2500;  ///< the unit's object that takes the parameters
/// The first sub-code of the bus error when the node has refused a transfer. After any other failure, such as
/// that of a node that has not answered, this sub-code has another value.
constexpr int refusedByNode = 4;
constexpr int mostTries = 4;  ///< how often a block is sent that the unit refuses

}  // namespace

ParameterBlock::ParameterBlock(const FieldDriver& driver, const Kind& kind)
    : driver_(driver),
      kind_(kind),
      object_(ACC_DEV_SDO::CreateWrite(driver.device, parameterIndex, 0, size)) {
  object_.SetPattern(kind.pattern);
}

Errand::Ticket ParameterBlock::Update(std::initializer_list<Value> values) {
  return bytes_.with([&](Bytes& bytes) {
    const Bytes before = bytes;
    for (const auto& [field, value] : values) {
      for (int i = 0; i < field.bytes; ++i)
        bytes[field.offset + i] = static_cast<std::uint8_t>(value >> 8 * i);
    }
    // When the last transfer is over and has failed, the unit still lacks its values. So the block is sent
    // again, even if no value has changed since.
    const Errand::Ticket latest = transfers_.Latest();
    const bool wasLost = !transfers_.Result(latest).value_or(true);
    return bytes != before || wasLost ? transfers_.Ask() : latest;
  });
}

bool ParameterBlock::Send() {
  // The ticket is taken before Write reads the values of the block. If it were taken afterwards, a value that
  // another thread changes in between would count as sent, although the unit has not got it.
  const Errand::Ticket ticket = transfers_.Latest();
  const bool hasArrived = Write();
  transfers_.Answer(ticket, hasArrived);
  // A success is no fault. But it is logged at the level of faults, so a low debug level is enough to see it.
  if (hasArrived) driver_.Log(logFaults, "First SDO %s Done", kind_.name);
  return hasArrived;
}

bool ParameterBlock::IsDue() {
  return transfers_.IsOpen() && (failures_ == 0 || sinceFailure_.Tick(kind_.retryMs));
}

bool ParameterBlock::Transmit() {
  // The ticket is taken before Write reads the values of the block. If it were taken afterwards, a value that
  // another thread changes in between would count as sent, although the unit has not got it.
  const Errand::Ticket ticket = transfers_.Latest();
  const bool hasArrived = Write();
  const bool getsAnotherAttempt = !hasArrived && HandleFailure();
  if (getsAnotherAttempt) {
    // The transfer stays open, and IsDue tells when the time for the next attempt has come.
    sinceFailure_.Start();
    return false;
  }
  // A success is no fault. But it is logged at the level of faults, so a low debug level is enough to see it.
  if (hasArrived) driver_.Log(logFaults, "SDO %s Done", kind_.name);
  failures_ = 0;
  transfers_.Answer(ticket, hasArrived);
  return hasArrived;
}

bool ParameterBlock::HandleFailure() {
  if (TheBus.PendingError().sub1 != refusedByNode) {
    LEGACY_ReportPendingError();
    return false;
  }
  // A block that the unit has refused is sent again, up to three times. So the error of this refusal is
  // cleared here, before the cycle can report it to the operator. After the last refusal the operator is
  // told, below, only that a write has failed.
  TheBus.ClearError();
  driver_.Log(logFaults, "SDO %s failed=%d", kind_.name, ++failures_);
  if (failures_ < mostTries) return true;
  TWFauto_ReportBusError(accSdoWriteFailed, 0, 0, 0, {});
  return false;
}

void LEGACY_ReportPendingError() {
  ACC_ERROR error;
  // ClearError returns false for an error that ends the cycle, and leaves this error pending.
  if (TheBus.ClearError(&error) && error.code != 0) {
    TWFauto_ReportBusError(error.code, error.sub1, error.sub2, 0, {});
  }
}
