#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "drivers/field_driver.h"
#include "frameworklib/automation/automation.h"

/// The base of a driver for a machine unit that has no device of its own, but is made of other drivers, its
/// parts. The constructor of the unit makes the parts and registers them with AddPart. The unit itself is
/// registered later, by its creator. So in each cycle the parts run before the unit.
class CompositeDriver : public FieldDriver {
 public:
  /// Registers a part, which from then on runs in each cycle. Returns the same part.
  template <class Driver>
  static std::shared_ptr<Driver> AddPart(std::shared_ptr<Driver> part) {
    TheAutomation->AddDriver(part);
    return part;
  }

 protected:
  CompositeDriver(std::string_view name, int id) : FieldDriver(name, id) {}

  /// Returns the part's present error or warning as text, or an empty text when the part has none. `question`
  /// is infoErrorMessage or infoWarningMessage.
  [[nodiscard]] static std::string MessageOf(TWFdrv& part, std::string_view question);
  /// Returns the text of MessageOf with the part's name before it.
  [[nodiscard]] static std::string NamedMessageOf(TWFdrv& part, std::string_view question);
  /// Writes the text into the answer to a question (GetInfo). Returns false when the text is empty, because
  /// the unit then has nothing to tell.
  static bool Tell(TWFanswer& answer, std::string_view text);

  /// Returns true when axis 0 of the part is ready.
  [[nodiscard]] static bool IsReady(const TWFdrv& part) { return part.axes[0].ready != 0; }
  /// Returns `value`, or `own` when `value` is keepValue. A unit needs this when it passes a request on to a
  /// part. With keepValue the part would keep a value of its own, but it has to take that of the unit's axis.
  [[nodiscard]] static std::int32_t GivenOr(std::int32_t value, std::int32_t own) {
    return value != keepValue ? value : own;
  }
};
