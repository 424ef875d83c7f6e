#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/automation/automation.h"
#include "frameworklib/core/mandate.h"
#include "platform/clock.h"
#include "support/host/temporary_folder.h"
#include "support/rig_network.h"
#include "support/test_app.h"

/// Real drivers in the real automation cycle, with simulated nodes behind their addresses ("ixxat_can:…" and
/// "tarn_iob:…"), all on the test's own thread and clock: each run is like the last, and none sleeps.
///
///     Rig rig;
///     const auto board = rig.Attach("ixxat_can:8", std::make_shared<sim::MotorBoard>(8));
///     const auto driver = rig.Add(IOB196::Create("Wiper", 8, "ixxat_can:8"));
///     ASSERT_TRUE(rig.Start());
///     rig.After(200, [&] { rig.PullCable(*board); });
///     EXPECT_EQ(TWFauto_Home(plat::forever, driver, 0, 100, 500), axisFailed);
///     EXPECT_THAT(rig.Errors(), ElementsAre("419/0/8"));
///
/// Whenever the test's thread sleeps or waits, for an axis as above, the machine runs on meanwhile. When a
/// driver does so in InitDevice or on the cycle, or transfers an object (1 ms), the nodes do.
///
/// The test's thread stands for an operator: each of its requests has a mandate of its own. Another thread
/// that the test starts takes one itself.
///
/// There are no gateways in it, so function blocks need a sim::Gateway and the real bus.
class Rig {
 public:
  Rig();
  ~Rig();

  // Building the machine, in any order. Drivers are made after the rig.
  /// `address`: to the letter as the driver is given it.
  template <class Model>
  std::shared_ptr<Model> Attach(std::string_view address, std::shared_ptr<Model> node) {
    network.Attach(address, node);
    return node;
  }
  template <class Driver>
  std::shared_ptr<Driver> Add(std::shared_ptr<Driver> driver) {
    automation.AddDriver(driver);
    return driver;
  }

  /// Connects, initialises the drivers and begins the cycle, of which none has run yet. False when that
  /// failed.
  [[nodiscard]] bool Start();
  /// Ends the cycle and frees the buses. The nodes stay, for a new start with new drivers.
  void Stop();
  [[nodiscard]] bool IsRunning() const { return automation.IsRunning(); }

  // Time. It also passes when no cycle runs.
  /// For each cycle: `periodMs` pass, the nodes work, the cycle runs.
  void Step(int cycles = 1);
  void RunFor(std::int64_t ms);
  /// False when `done` does not hold within the limit.
  [[nodiscard]] bool RunUntil(const std::function<bool()>& done, std::int64_t limitMs = 60'000);
  /// Has something happen between two cycles, `ms` from now.
  void After(std::int64_t ms, std::function<void()> action);
  /// Runs until another thread has its result. How much machine time that takes depends on the computer.
  template <class T>
  T Await(std::future<T>& result) {
    RunBeside([&] { return result.wait_for(std::chrono::microseconds(20)) == std::future_status::ready; });
    return result.get();
  }
  /// Milliseconds since the rig was made.
  [[nodiscard]] std::int64_t Now() const { return plat::ticks_ms() - begin_; }

  /// The node is silent from now on. If its driver has it supervised, the cycle ends after the bus's time.
  static void PullCable(sim::Node& node) { node.go_silent(true); }

  /// What was raised so far, as code and sub-codes without the zeros at the end: "507", "500/3", "419/0/8".
  /// `app` has the texts, and the log.
  [[nodiscard]] std::vector<std::string> Errors() const;

  int periodMs = 1;  ///< longer for a test that has to sit out minutes
  /// When the test's thread has waited longer than this since the last Start, Stop or Step, the wait throws
  /// and so fails the test.
  std::int64_t patienceMs = 600'000;

  TemporaryFolder folder;
  plat::TestClock clock;
  RigNetwork network{clock};
  TestApp app;
  TWFauto automation;

 private:
  void Cycle();
  void PassWhileWaiting();
  void RunBeside(const std::function<bool()>& done);

  const TWFmandate::Scope operator_{TWFmandate::Scope::Anew()};  ///< the test's thread
  const std::int64_t begin_ = plat::ticks_ms();
  std::multimap<std::int64_t, std::function<void()>> actions_;  ///< by their time
  bool isInAutomation_ = false;  ///< the test's thread is in Start, Stop or a cycle
  std::int64_t waitedMs_ = 0;    ///< since the test last moved the rig itself
};
