/*
 * Gives the tests of the two legacy units a common start: cleared global words, drivers that are
 * created, added and given their error texts in one call, and a rig with a 5 ms period. Plotter
 * and ModelIndex are global, so a fixture has to hold FreshWords for its test not to see what an
 * earlier one left there. The rig's helpers build on each other: a test starts and settles, then
 * has a unit fail and reads back what was raised.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "drivers/legacy/ink_supply_plc.h"
#include "drivers/legacy/motion_plc.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"
#include "simulation/devices/legacy/ink_unit.h"
#include "simulation/devices/legacy/motion_unit.h"
#include "support/rig.h"

inline constexpr const char* motionAddress = "ixxat_can:103";
inline constexpr const char* inkAddress = "ixxat_can:104";
inline constexpr std::uint16_t parameterObject = 0x2500, statusObject = 0x2510;

/// The machine's words and parameters as they are when the program begins.
class FreshWords {
  // A member with a constructor, declared first, so that the words are reset before the parameter
  // catalogue is constructed.
  struct Clearing {
    Clearing() {
      std::construct_at(&Plotter);
      ModelIndex = MachineModel::VXK;
    }
  } clearing_;
  ParameterCatalogue parameters_;
};

inline std::shared_ptr<Legacy_Motion_PLC> AddMotion(TWFauto& automation, std::string_view kind = "Motion") {
  const auto driver = Legacy_Motion_PLC::Create(kind, "Motion", 103, motionAddress);
  // The machine and the caller share the driver, so a test can go on using the returned pointer.
  automation.AddDriver(driver);
  LEGACY_RegisterMotionErrors(*driver);
  return driver;
}

inline std::shared_ptr<Legacy_InkSupply_PLC> AddInk(TWFauto& automation,
                                                    std::string_view kind = "InkSupply") {
  const auto driver = Legacy_InkSupply_PLC::Create(kind, "InkSupply", 104, inkAddress);
  automation.AddDriver(driver);
  LEGACY_RegisterInkSupplyErrors(*driver);
  return driver;
}

/// A rig at the legacy machines' pace.
struct LegacyRig : testing::Test, Rig, FreshWords {
  LegacyRig() { periodMs = 5; }

  void StartAndSettle() {
    ASSERT_TRUE(Start()) << testing::PrintToString(Errors());
    Settle();
  }
  // At a period of 5 ms this is twelve cycles.
  void Settle() { RunFor(60); }

  /// Has the unit fail, and sees it acknowledged. Answers identification and text of what was raised.
  std::string Raised(sim::LegacyUnit& unit, std::uint16_t code) {
    // Only events past this count belong to the failure, so the method can be called several times
    // in one test.
    const std::size_t before = app.events().size();
    unit.fail(code);
    EXPECT_TRUE(RunUntil([&] { return unit.error() == 0; }, 2000));
    Settle();
    std::string texts;
    // A named copy, because the span below only refers to the events and needs them to outlive the
    // loop.
    const auto events = app.events();
    for (const TWFerrorEvent& event : std::span(events).subspan(before))
      texts += event.idText + " " + event.text;
    return texts;
  }
};
