#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/fieldbus.h"
#include "frameworklib/core/app.h"
#include "platform/threads/shared.h"

/// Makes TheBus anew, as it is when the program begins.
void ResetBus(std::vector<ACC_BUSKIND> kinds = ACC_BusKinds());

/// The log's lines from that one on which have `part` in them.
[[nodiscard]] std::vector<std::string> LoggedSince(std::uint32_t firstLine, std::string_view part);

/// The application as the automation sees it. It notes the raised errors, and it begins and ends with a fresh
/// TheBus: make it before the automation and the drivers.
class TestApp : public TWFapp {
 public:
  TestApp();
  ~TestApp() override;

  bool SetError(const TWFerrorEvent& event) override;

  [[nodiscard]] std::vector<TWFerrorEvent> events() const { return events_.get(); }
  /// The same as "code,sub1,sub2,text".
  [[nodiscard]] std::vector<std::string> errors() const;
  /// The lines with `part` in them that were logged since it was made.
  [[nodiscard]] std::vector<std::string> logged(std::string_view part) const {
    return LoggedSince(firstLine_, part);
  }

 private:
  plat::Guarded<std::vector<TWFerrorEvent>> events_;
  const std::uint32_t firstLine_;
};
