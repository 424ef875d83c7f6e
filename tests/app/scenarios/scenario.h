#pragma once

#include <gmock/gmock.h>

#include <cmath>
#include <string>
#include <vector>

#include "model/words/machine_state.h"
#include "support/test_program.h"

/// The whole program, worked through its panel and judged by the plant. Damage, or an error that the test has
/// not answered, fails it.
class Scenario : public testing::Test {
 protected:
  using Result = testing::AssertionResult;

  explicit Scenario(const sim::Build& build) : family(build.family()), program(build) {}

  /// `axis` is "x", "z" or "belt".
  [[nodiscard]] Result Moves(const std::string& axis) {
    return program.RunUntil([&] { return program.Value(axis + ".speed") != 0; }, 20'000) << '\n' << axis;
  }
  [[nodiscard]] Result StandsWithin2s(const std::string& axis) {
    return program.RunUntil([&] { return program.Value(axis + ".speed") == 0; }, 2000) << '\n' << axis;
  }

  [[nodiscard]] Result Reads(int id, std::string_view text) {
    return program.RunUntil([&] { return program.Text(id) == text; }, 10'000)
           << "\nit reads \"" << program.Text(id) << '"';
  }

  /// In state 3, capped, and on the main page.
  [[nodiscard]] Result IsReady() {
    const auto isReady = [&] {
      return MachineState == MachineStateCode::ready && program.IsOn("capped") &&
             program.Page() == "LocalModePage" && !program.Box();
    };
    return program.RunUntil(isReady, 2000);
  }

  /// The one press on the start-up page, once that offers it.
  [[nodiscard]] Result Homes() {
    if (Result offered = program.RunUntil([&] { return program.IsShown(ID_INITIALIZE); }); !offered) {
      return offered;
    }
    const Result homed = program.Home();
    return homed ? IsReady() : homed;
  }

  [[nodiscard]] Result GetsReady() {
    const Result started = program.Start();
    return started ? Homes() : started;
  }

  /// By the feed button. The dancers of these rolls have to keep clear of both ends of their 500 mm.
  void FeedAMetre(const std::vector<std::string>& rolls) {
    const double start = program.Value("belt");
    double farthest = 0;
    const auto hasFed = [&] {
      for (const std::string& roll : rolls) {
        farthest = std::max(farthest, std::abs(program.Value(roll + ".dancer") - 250));
      }
      return program.Value("belt") - start >= 1000;
    };
    program.Tap(ID_MEDIA_FEED_FWD);
    ASSERT_TRUE(program.RunUntil(hasFed, 120'000));
    program.Tap(ID_MEDIA_FEED_FWD);
    EXPECT_TRUE(StandsWithin2s("belt"));
    EXPECT_TRUE(hasFed());
    EXPECT_LT(farthest, 225);
  }

  /// How far the ink that is farthest from its target is off, in mbar.
  [[nodiscard]] double MeniscusError() const {
    double error = 0;
    for (int ink = 1; ink <= 8; ++ink) {
      error = std::max(error, std::abs(program.Value("meniscus." + std::to_string(ink)) - 35));
    }
    return error;
  }

  /// It comes within 1 mbar, and stays there for 5 s.
  [[nodiscard]] Result MeniscusHolds() {
    std::int64_t since = plat::ticks_ms();
    const auto hasHeld = [&] {
      if (MeniscusError() > 1) since = plat::ticks_ms();
      return plat::ticks_ms() - since >= 5000;
    };
    return program.RunUntil(hasHeld) << "\nthe meniscus is off by " << MeniscusError();
  }

  const sim::Family family;
  TestProgram program;
};

/// For the model that is the test's parameter.
class ModelScenario : public testing::WithParamInterface<int>, public Scenario {
 protected:
  ModelScenario() : Scenario(GetParam()) {}
};
