#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "frameworklib/core/mandate.h"
#include "platform/clock.h"
#include "simulation/machines/machine.h"
#include "simulation/machines/stepper.h"
#include "support/host/temporary_folder.h"
#include "support/machine_network.h"

/// What TestMachine and TestProgram have in common: a simulated machine that is switched on, its start files
/// in a folder of the test's own, and the clock. Damage at the end fails the test.
///
/// The test's thread stands for an operator: each of its requests has a mandate of its own. Another thread
/// that the test starts takes one itself.
class TestPlant {
 public:
  // In ms of the machine's time.
  void RunFor(std::int64_t ms);
  [[nodiscard]] testing::AssertionResult RunUntil(const std::function<bool()>& done,
                                                  std::int64_t limit = 60'000);
  /// No faster than real time: for what the protocols' own times bring about, as a node guarding that fails.
  [[nodiscard]] testing::AssertionResult RunInRealTimeUntil(const std::function<bool()>& done,
                                                            std::int64_t limit = 60'000);

  /// Called between two steps of the clock, whenever the test lets time pass.
  void Watch(std::function<void()> look) { watch_ = std::move(look); }

  // The plant: simulation/machines/machine.h has its names and lines.
  [[nodiscard]] double Value(std::string_view name) const { return plant.value(name); }
  [[nodiscard]] bool IsOn(std::string_view name) const { return plant.is_on(name); }
  /// Whether this machine has a value of that name.
  [[nodiscard]] bool Has(std::string_view name) const;
  /// "set emergency 1", "fail 0:11 A320", "unplug 0:9".
  void Do(std::string_view line);
  /// Stops the machine for `ms` by its emergency button, a cover or the halt key: "emergency", "cover",
  /// "key.halt". On a busy computer the program may not look at its inputs in so short a time. The stop then
  /// lasts until the program has seen it.
  void StopFor(std::int64_t ms, std::string_view input);
  /// For a test that is about it.
  void AllowDamage() { damageAllowed_ = true; }

  /// The lines of the log with `part` in them.
  [[nodiscard]] static std::vector<std::string> Logged(std::string_view part);

 protected:
  /// `stepper` is the derived class's last member, made with Cycles(), and not used here before it exists.
  TestPlant(const sim::Build& build, sim::Stepper& stepper);
  virtual ~TestPlant() = default;

  /// Those of ThePlotter.
  [[nodiscard]] static sim::Stepper::Cycles Cycles();
  /// With those that a variant needs.
  [[nodiscard]] static std::string Switches(const sim::Build& build, std::string_view switches);

  /// A failure tells the circumstances and the end of the log.
  [[nodiscard]] testing::AssertionResult Check(bool holds, std::string_view otherwise);
  [[nodiscard]] virtual std::string Circumstances() = 0;
  /// Between two steps of the clock; `isLast` when RunFor or RunUntil is about to return.
  virtual void KeepUp(bool /*isLast*/) {}
  void Look() const {
    if (watch_) watch_();
  }
  void ExpectNoDamage() const;

 private:
  const TWFmandate::Scope operator_{TWFmandate::Scope::Anew()};
  bool damageAllowed_ = false;
  std::function<void()> watch_;
  const MachineNetwork network_;
  const plat::SettingOverride accessCode_{"servo_access_code", "SIMU"};

 public:
  const TemporaryFolder folder;
  plat::TestClock clock;
  sim::Machine plant;
  sim::Stepper& time;
};
