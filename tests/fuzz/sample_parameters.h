/*
 * Builds parameters over words of several number types, with limits, choices and texts, and puts
 * one through its getters, formatters and JSON writer. The number parameters and one text are
 * handed pointers to words that the same object holds. Those words are declared before the
 * parameters, so they are destroyed after them. A caller goes through the list and passes each
 * entry to the reading function.
 */
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "frameworklib/core/parameters/parm.h"
#include "fuzz/fuzz_target.h"

/// A parameter of every kind, in the group "A".
class SampleParameters {
 public:
  SampleParameters() {
    const auto choices =
        std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"No", "Yes"});
    // The fold runs from left to right and takes the number from the list's size, so the eight
    // words become A.Number0 to A.Number7.
    std::apply(
        [&](auto&... word) {
          (all.emplace_back("A.Number" + std::to_string(all.size()), 0, 1, 0, &word, 0, "%.0lf"), ...);
        },
        words_);
    all.emplace_back("A.Limited", -5, 0.5, 5, TWFunbound<double>, 0, "%.2lf mm").SetOffset(1.5);
    all.emplace_back("A.Negated", 0, 3, 100, TWFunbound<int>, 0, "-%.0lf").AllowAnyStoredValue();
    all.emplace_back("A.Choice", 0, 1, 1, TWFunbound<std::uint8_t>, 0, "", choices);
    all.emplace_back("A.Text", "café", &text_, 0, "%s", "/\\");
    all.emplace_back("A.Chosen", "Yes", nullptr, 0, "%s", "", choices);
    all.emplace_back("A.Address", "10.0.0.1", nullptr, 0, "%N");
    all.emplace_back("A.Time", "123000", nullptr, 0, "%T");
    all.emplace_back("A.Date", "290224", nullptr, 0, "%D");
  }

 private:
  std::tuple<plat::Shared<std::int8_t>, plat::Shared<std::uint8_t>, plat::Shared<std::int16_t>,
             plat::Shared<std::uint16_t>, plat::Shared<std::int32_t>, plat::Shared<std::uint32_t>,
             plat::Shared<float>, plat::Shared<double>>
      words_;
  plat::Guarded<std::string> text_;

 public:
  // A deque leaves its elements where they are when it grows at the end, so references to earlier
  // parameters stay valid.
  std::deque<TWFparm> all;
};

/// Reads the parameter as the machine, the panel and the web do.
inline void Use(TWFparm& parm) {
  // The values are dropped on purpose: these calls only have to get through whatever the parameter
  // holds.
  std::ignore = parm.GetInt();
  std::ignore = parm.PollChange();
  std::ignore = parm.Format(TWFparm::forDisplay);
  std::ignore = parm.FormatNumber(parm.max());
  std::ignore = parm.RejectsChar(L'-');
  std::ignore = parm.ToJsonValue("key");
  Require(parm.Format(TWFparm::forFile).find_first_of("\r\n") == std::string::npos, "a value is one line");
}
