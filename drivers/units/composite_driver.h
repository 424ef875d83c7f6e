#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "drivers/field_driver.h"
#include "frameworklib/automation/automation.h"

/// A unit without a device of its own that is made of other drivers, its parts. Its constructor makes and
/// registers them, so in each cycle they run before it. The caller registers the unit itself.
class CompositeDriver : public FieldDriver {
 public:
  template <class Driver>
  static std::shared_ptr<Driver> AddPart(std::shared_ptr<Driver> part) {
    TheAutomation->AddDriver(part);
    return part;
  }

 protected:
  CompositeDriver(std::string_view name, int id) : FieldDriver(name, id) {}

  // `question` is infoErrorMessage or infoWarningMessage.
  /// Empty when the part has nothing to say.
  [[nodiscard]] static std::string MessageOf(TWFdrv& part, std::string_view question);
  /// Like MessageOf, with the part's name before the text.
  [[nodiscard]] static std::string NamedMessageOf(TWFdrv& part, std::string_view question);
  /// Answers the text, and whether there is one.
  static bool Tell(TWFanswer& answer, std::string_view text);

  [[nodiscard]] static bool IsReady(const TWFdrv& part) { return part.axes[0].ready != 0; }
  /// For a request that is passed on to a part: the unit's own value in place of keepValue.
  [[nodiscard]] static std::int32_t GivenOr(std::int32_t value, std::int32_t own) {
    return value != keepValue ? value : own;
  }
};
