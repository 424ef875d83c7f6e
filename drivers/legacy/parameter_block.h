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

/// A field of a legacy unit's object, as our side keeps it: with the lowest byte first.
struct BlockField {
  int offset = 0, bytes = 1;
};

/// The 100 bytes of a legacy unit's parameters: any thread changes them, and the cycle sends them.
class ParameterBlock {
 public:
  struct Kind {
    const char* name;          ///< in the log
    std::string_view pattern;  ///< as for ACC_DEV::ReadSdo
    int retryMs;               ///< between the tries of a block that the unit refuses
  };
  /// `kind` outlives it.
  ParameterBlock(const FieldDriver& driver, const Kind& kind);

  // Any thread.
  struct Value {
    BlockField field;
    std::int64_t value;  ///< the field keeps its low bytes
  };
  /// Stores the values in one step, and has the block sent unless the unit has it or is about to get it. With
  /// the ticket `Transfers` tells when the block has arrived.
  Errand::Ticket Update(std::initializer_list<Value> values);
  /// Has the block sent in any case.
  Errand::Ticket Resend() { return transfers_.Ask(); }
  [[nodiscard]] const Errand& Transfers() const { return transfers_; }

  // The cycle, or the thread that connects. These wait for the unit, and answer whether the block arrived.
  /// The one try of a connect, whose failure stays the pending bus error.
  bool Send();
  /// One of up to four tries. Reports the failure when it gives up.
  bool Transmit();
  /// Whether it is time for the next try.
  [[nodiscard]] bool IsDue();

 private:
  static constexpr std::size_t size = 100;
  using Bytes = std::array<std::uint8_t, size>;

  [[nodiscard]] bool Write() const { return object_.Write(bytes_.get()); }
  /// Takes the pending bus error. True: the unit gets another try.
  [[nodiscard]] bool HandleFailure();

  const FieldDriver& driver_;
  const Kind& kind_;
  ACC_DEV_SDO object_;
  plat::Guarded<Bytes> bytes_;
  Errand transfers_;
  int failures_ = 0;
  IntervalTimer sinceFailure_;
};

/// Reports the pending bus error in place of the cycle, unless it is one that ends the cycle.
void LEGACY_ReportPendingError();
