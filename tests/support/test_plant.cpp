/*
 * Prepares and powers the simulated machine and lets its time pass while a condition is watched.
 * RunUntil is the centre: RunFor, RunInRealTimeUntil and StopFor pass through it, and at each look
 * it gives first the derived class its turn with KeepUp, then the test's own function with Look.
 * Check turns an outcome into a test result, which on failure carries the derived class's
 * circumstances and the end of the log.
 */
#include "support/test_plant.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <stdexcept>
#include <thread>

#include "machine/plotter.h"
#include "simulation/machines/start_files.h"
#include "support/test_app.h"

TestPlant::TestPlant(const sim::Build& build, sim::Stepper& stepper) : plant(build), time(stepper) {
  EXPECT_TRUE(sim::prepare(build));
  EXPECT_EQ(plant.power_on(), "");
}

sim::Stepper::Cycles TestPlant::Cycles() {
  return []() -> std::optional<std::uint32_t> {
    if (!ThePlotter->IsRunning()) return std::nullopt;
    return ThePlotter->statistics.cycles.load();
  };
}

std::string TestPlant::Switches(const sim::Build& build, std::string_view switches) {
  std::string line(switches);
  if (build.variant == sim::Variant::usb2can) line += " -usb2can";
  if (build.variant == sim::Variant::uv_heaters) line += " -uv";
  return line;
}

void TestPlant::RunFor(std::int64_t ms) {
  const std::int64_t end = plat::ticks_ms() + ms;
  // The limit lies 1000 ms behind the end, so that the condition ends the wait: RunFor(800) at
  // 5000 is done from 5800 on, well before its limit.
  static_cast<void>(RunUntil([&] { return plat::ticks_ms() >= end; }, ms + 1000));
}

testing::AssertionResult TestPlant::RunUntil(const std::function<bool()>& done, std::int64_t limit) {
  const auto look = [&] {
    KeepUp(false);
    Look();
    return done();
  };
  const bool isDone = time.pass_until(look, limit);
  // Done on success and on timeout, so that the caller and the text of a failure find the derived
  // class caught up.
  KeepUp(true);
  return Check(isDone, "not within " + std::to_string(limit) + " ms");
}

testing::AssertionResult TestPlant::RunInRealTimeUntil(const std::function<bool()>& done,
                                                       std::int64_t limit) {
  const auto lookSlowly = [&] {
    // Each look sleeps for the length of one step, which keeps the clock from running ahead of
    // real time.
    std::this_thread::sleep_for(std::chrono::milliseconds(sim::Stepper::step_ms));
    return done();
  };
  return RunUntil(lookSlowly, limit);
}

bool TestPlant::Has(std::string_view name) const {
  try {
    static_cast<void>(plant.value(name));
    return true;
  } catch (const std::out_of_range&) {
    return false;
  }
}

void TestPlant::Do(std::string_view line) {
  const sim::Machine::Reply reply = plant.command(line);
  EXPECT_TRUE(reply.done) << line << ": " << reply.text;
}

void TestPlant::StopFor(std::int64_t ms, std::string_view input) {
  const TWFmandate before;  // every stop ends the mandates that were taken before it
  Do("set " + std::string(input) + " 1");
  RunFor(ms);
  EXPECT_TRUE(RunUntil([&] { return before.HasEnded(); })) << "nobody has seen: " << input;
  Do("set " + std::string(input) + " 0");
}

std::vector<std::string> TestPlant::Logged(std::string_view part) {
  return LoggedSince(0, part);
}

testing::AssertionResult TestPlant::Check(bool holds, std::string_view otherwise) {
  constexpr std::size_t toldLines = 40;
  if (holds) return testing::AssertionSuccess();
  testing::AssertionResult failure = testing::AssertionFailure();
  failure << otherwise << '\n' << Circumstances() << "\nthe log ends:";
  const std::vector<std::string> log = Logged("");
  // The smaller number is taken off, so the unsigned index cannot wrap: 25 lines are told from 0
  // on, 100 from 60 on.
  for (std::size_t i = log.size() - std::min(log.size(), toldLines); i < log.size(); ++i) {
    failure << "\n  " << log[i];
  }
  return failure;
}

void TestPlant::ExpectNoDamage() const {
  // Checked first, as AllowDamage does not excuse this one.
  EXPECT_EQ(Logged("has taken no mandate"), std::vector<std::string>());
  if (damageAllowed_) return;
  EXPECT_EQ(plant.damage(), std::vector<std::string>()) << "the machine was damaged";
}
