#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "drivers/field_driver.h"
#include "drivers/legacy/errand.h"
#include "frameworklib/automation/bus/object_handle.h"
#include "frameworklib/automation/control/timers.h"

/// Says where a number lies in an object of a legacy unit: its first byte and its length. The program keeps
/// these objects with the lowest byte of each number first.
struct BlockField {
  int offset = 0, bytes = 1;
};

/// The parameters of a legacy unit, which gets them all together in one object of 100 bytes. Any thread may
/// change parameters, and the cycle then sends the whole block.
class ParameterBlock {
 public:
  /// What differs between the blocks.
  struct Kind {
    const char* name;  ///< what the log calls the transfer of the block
    /// A digit for each field of the block, which is the field's length in bytes. ACC_DEV::WriteSdo needs
    /// these lengths, because the unit takes the highest byte of each number first.
    std::string_view pattern;
    int retryMs;  ///< the time after which a block that the unit has refused is sent again
  };
  /// `kind` must outlive the block.
  ParameterBlock(const FieldDriver& driver, const Kind& kind);

  // Any thread may call these functions.
  struct Value {
    BlockField field;
    std::int64_t value;  ///< only its low bytes are stored, as many as the field has
  };
  /// Stores all values in one step. The block is then sent if a value has changed or the last transfer has
  /// failed. Returns the ticket of the transfer that takes these values to the unit, or that has already done
  /// so. With the ticket `Transfers` tells how the transfer has ended.
  Errand::Ticket Update(std::initializer_list<Value> values);
  /// Has the block sent even if the unit already has all its values. A move of Z uses this, because the unit
  /// gets the move's target with the block. Returns the ticket of the transfer.
  Errand::Ticket Resend() { return transfers_.Ask(); }
  /// Returns the errand that tells, for each ticket, how its transfer has ended.
  [[nodiscard]] const Errand& Transfers() const { return transfers_; }

  // These functions are for the cycle, and for the thread that connects the buses. Send and Transmit wait for
  // the unit, and return true when the block has arrived.
  /// Sends the block once, while the unit is being connected. After a failure the bus error stays pending
  /// (ACC_BUS::PendingError), and this function does not report it.
  bool Send();
  /// Sends the block once. When the unit refuses the block, IsDue asks for up to three more attempts. After
  /// the last one, and at once after any other failure, this function reports the error and gives the
  /// transfer up.
  bool Transmit();
  /// Returns true when Transmit has to be called now: for a new transfer at once, and after a refusal when
  /// the time for the next attempt has come.
  [[nodiscard]] bool IsDue();

 private:
  static constexpr std::size_t size = 100;
  using Bytes = std::array<std::uint8_t, size>;

  /// Sends the bytes as they are now, and waits for the unit. Returns false when that has failed.
  [[nodiscard]] bool Write() const { return object_.Write(bytes_.get()); }
  /// Deals with the bus error that a failed transfer has left. Returns true when the unit has refused the
  /// block and gets another attempt. Otherwise the failure is reported to the operator.
  [[nodiscard]] bool HandleFailure();

  const FieldDriver& driver_;
  const Kind& kind_;
  ACC_DEV_SDO object_;
  plat::Guarded<Bytes> bytes_;
  Errand transfers_;
  int failures_ = 0;  ///< how often the unit has refused the present transfer
  IntervalTimer sinceFailure_;
};

/// Reports the pending bus error to the operator now, and clears it. An error that ends the cycle stays
/// pending, because the cycle then reports it by itself.
void LEGACY_ReportPendingError();
