/*
 * Tests the functions that start, stop and await axis motions, with a Motor that plays the motions
 * cycle by cycle. A call files a request; the cycle fetches it in Process, lets it run for some
 * cycles and finishes its ticket, which frees the waiting thread. A wait can also end by timeout,
 * by an axis error, with the cycle, or with the mandate that a thread needs to begin a motion.
 * Tests set duration below 0 when a motion must still be running.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "frameworklib/automation/machine.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/core/upward.h"
#include "platform/clock.h"
#include "support/operator.h"

namespace {

/// Two axes that follow their requests: each motion takes some cycles.
class Motor : public TWFdrv {
 public:
  Motor() : TWFdrv("Motor", 3) {
    UseAxis(0);
    UseAxis(1);
  }
  void Process() override {
    for (int axis = 0; axis < 2; ++axis) Run(axis, machines_[axis]);
  }
  using TWFdrv::Move;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override {
    // Lets a test act after the call has reached the driver and before the request is filed.
    if (beforeMove) beforeMove();
    return TWFdrv::Move(axis, mode, target, speed, acc, dec, extra);
  }

  std::function<void()> beforeMove;

  plat::Shared<int> duration = 3;  ///< cycles; below 0: no motion ends
  plat::Shared<int> failure = 0;   ///< the error with which motions end

 private:
  struct Machine {
    std::optional<Request> request;
    // Loaded when a request is fetched, and not reloaded when a newer one takes over.
    int left = 0;
  };

  void Run(int axis, Machine& machine) {
    if (!machine.request) {
      machine.request = NextRequest(axis);
      if (!machine.request) return;
      // With 3, the fetching cycle and the next two count down, and the fourth ends the motion.
      // With 0 it ends in the cycle that fetches it.
      machine.left = duration;
    }
    // NextRequest is asked only while no request is held, so a later command, such as the off of a
    // running jog, gets in here.
    TakeOver(axis, *machine.request);
    if (machine.request->motion == TWFmotion::jog && machine.request->on) {
      // A jog has no end of its own: its waiters are released once it runs, and the request stays
      // held until another replaces it.
      return LetWaitersGo(axis, machine.request->ticket);
    }
    if (duration < 0 || machine.left-- > 0) return;
    axes[axis].position = machine.request->target;
    if (failure != 0) SetAxisError(axis, failure);
    // Position and error are stored first, because Finish frees the waiters, who may read them at
    // once.
    Finish(axis, machine.request->ticket);
    machine.request.reset();
  }

  std::array<Machine, 2> machines_;
};

class Axis : public testing::Test {
 protected:
  Axis() {
    automation.AddDriver(motor);
    EXPECT_TRUE(automation.Start());
  }
  ~Axis() override { automation.Stop(); }

  [[nodiscard]] TWFaxisResult Move(int timeout, std::int32_t target = 100, int axis = 0) {
    return TWFauto_Move(timeout, motor, axis, 0, target, keepValue, keepValue, keepValue, keepValue);
  }

  // Gives the test's own thread a mandate; threads begun within a test have to take theirs.
  const TWFmandate::Scope operator_{TWFmandate::Scope::Anew()};
  TemporaryFolder folder;
  plat::TestClock clock{{1'700'000'000, 0}, 20};
  TestApp app;
  TWFauto automation;
  std::shared_ptr<Motor> motor = std::make_shared<Motor>();
};

// Otherwise a bool passed in the wrong place would compile and count as a timeout of 0 or 1.
static_assert(!std::is_convertible_v<bool, TWFtimeout>);

}  // namespace

TEST_F(Axis, EveryWaitEndsWithTheMotion) {
  EXPECT_EQ(Move(plat::forever), axisDone);
  EXPECT_EQ(motor->axes[0].position, 100);
  EXPECT_EQ(TWFauto_Home(plat::forever, motor, 0, 1, 2), axisDone);
  EXPECT_FALSE(motor->IsBusy(0));

  EXPECT_EQ(TWFauto_Jog(plat::forever, motor, 0, true, 1, 50, 10, 10), axisDone) << "it has started";
  EXPECT_EQ(motor->GetAxisState(), axisJogging);
  // keepValue leaves direction 1 and speed 50 as they were, while 0 is a real value and is stored.
  EXPECT_EQ(TWFauto_Jog(plat::forever, motor, 0, true, keepValue, keepValue, 0, keepValue), axisDone);
  EXPECT_EQ(motor->axes[0].jogDirection, 1);
  EXPECT_EQ(motor->axes[0].jogSpeed, 50);
  EXPECT_EQ(motor->axes[0].jogAcc, 0);
  EXPECT_EQ(TWFauto_Jog(plat::forever, motor, 0, false, keepValue, keepValue, keepValue, 20), axisDone);
  EXPECT_EQ(motor->axes[0].jogDec, 20) << "with which it stops";
  EXPECT_EQ(motor->GetAxisState(), axisIdle);
  EXPECT_EQ(TWFauto_Jog(plat::forever, motor, 0, false, 0, 0, 0, 0), axisDone) << "nothing was running";
  EXPECT_EQ(TWFauto_Move(plat::forever, motor, 0, moveStop, 0, 0, 0, 0, 0), axisDone) << "a stop at rest";
}

TEST_F(Axis, EveryWaitEndsWithItsTimeOrAnError) {
  EXPECT_EQ(TWFauto_Home(0, nullptr, 0, 0, 0), axisNoDriver);
  motor->failure = 507;
  EXPECT_EQ(Move(plat::forever), axisFailed);
  // The error outlives the motion and fails later waits until a new request comes.
  EXPECT_FALSE(TWFauto_WaitDone(motor));
  motor->failure = 0;
  EXPECT_EQ(Move(plat::forever), axisDone) << "a new request clears the error";
  motor->axes[0].fault = 1;
  EXPECT_FALSE(TWFauto_WaitDone(motor));
  EXPECT_EQ(motor->GetAxisState(), axisFault);

  motor->duration = -1;
  EXPECT_EQ(Move(0), axisStarted);
  EXPECT_EQ(Move(50), axisTimeout);
  // A timeout ends the wait alone; the request stays with the axis.
  EXPECT_TRUE(motor->IsRequested(0, TWFmotion::move));
}

TEST_F(Axis, AStoppedJogIsDoneWhenTheAxisStands) {
  const auto jog = [&](int timeout, bool on) { return TWFauto_Jog(timeout, motor, 0, on, 1, 50, 10, 10); };
  for (const bool stopsByMove : {false, true}) {
    motor->duration = -1;
    ASSERT_EQ(jog(plat::forever, true), axisDone);
    // The stop is already under way when end asks for it again. With duration at -1 it cannot
    // finish until the test sets 0.
    motor->Stop(0);
    const auto end = [&](int timeout) {
      return stopsByMove ? TWFauto_Move(timeout, motor, 0, moveStop, 0, 0, 0, 0, 0) : jog(timeout, false);
    };
    EXPECT_EQ(end(50), axisTimeout) << "it still runs out";
    motor->duration = 0;
    EXPECT_EQ(end(plat::forever), axisDone);
  }
}

TEST_F(Axis, EveryWaitEndsWithTheCycle) {
  motor->duration = -1;
  for (const bool byError : {true, false}) {
    ASSERT_EQ(Move(0), axisStarted);
    auto one = AsOperator([&] { return Move(plat::forever); });
    // Waiting needs no mandate, so this thread and the next are plain ones, unlike the one that
    // calls Move.
    auto done = std::async(std::launch::async, [&] { return TWFauto_WaitDone(motor); });
    auto both = std::async(std::launch::async, [&] {
      return TWFauto_WaitAllAxes(plat::forever, {motor, {motor, 1}});
    });
    // The waits may not have begun yet; one that begins after the end has to fail just the same.
    if (byError) TheBus.SetError(ACC_BUS::kindGateway, 427);
    if (!byError) automation.Stop();
    EXPECT_EQ(one.get(), axisFailed);
    EXPECT_FALSE(done.get());
    EXPECT_EQ(both.get(), axisFailed);

    automation.Stop();
    if (!byError) return;
    // Stop has dropped the motor, so the second pass adds it again.
    automation.AddDriver(motor);
    ASSERT_TRUE(automation.Start());
  }
}

TEST_F(Axis, AThreadWithoutAMandateBeginsNothingButEndsAndAwaitsWhatRuns) {
  const auto jog = [&](bool on) { return TWFauto_Jog(plat::forever, motor, 0, on, 1, 50, 10, 10); };
  ASSERT_EQ(jog(true), axisDone);
  plat::Thread("forgetful", plat::Priority::normal, [&] {
    EXPECT_EQ(Move(noWait), axisFailed);
    EXPECT_FALSE(motor->IsMoving(0));
    EXPECT_EQ(jog(false), axisDone);
    EXPECT_TRUE(TWFauto_WaitDone(motor));
  }).join();
  // One entry: the refused Move is logged with the thread's name, while ending the jog and waiting
  // are not refused.
  EXPECT_THAT(app.logged("has taken no mandate"),
              testing::ElementsAre(testing::HasSubstr("Refusing Motor: thread \"forgetful\"")));
}

TEST_F(Axis, AStopThatFallsIntoARequestTakesItBack) {
  motor->duration = -1;
  // The mandate ends within the call itself, so the request filed right afterwards has to be
  // withdrawn, even if nobody waits for it.
  motor->beforeMove = [] { TWFmandate::EndAll(); };
  for (const int timeout : {noWait, plat::forever}) {
    EXPECT_EQ(Move(timeout), axisFailed);
    EXPECT_FALSE(motor->IsRequested(0, TWFmotion::move));
  }
}

TEST_F(Axis, AWaitEndsAndTheAxisWithItWhenTheMandateEnds) {
  // Static, so that the lambda without captures can read it. It is not set back to true, so the
  // pass that clears it has to be the last.
  static std::atomic<bool> goesOn = true;
  motor->duration = -1;
  for (const bool isWithdrawn : {false, true}) {
    auto result = std::async(std::launch::async, [&] {
      const TWFmandate::Scope scope(TWFmandate().While([] { return goesOn.load(); }));
      return Move(plat::forever);
    });
    while (!motor->IsRequested(0, TWFmotion::move)) std::this_thread::yield();
    isWithdrawn ? void(goesOn = false) : TWFmandate::EndAll();
    EXPECT_EQ(result.get(), axisFailed);
    EXPECT_FALSE(motor->IsRequested(0, TWFmotion::move));
  }
}

TEST_F(Axis, AWaitEndsWhenItsOwnThreadTakesTheCommandBack) {
  static TWFmandate::Scope* command = nullptr;
  TWFmandate::Scope scope{TWFmandate()};
  command = &scope;
  motor->duration = -1;
  // The waiting thread ends its own mandate here, from inside the wait.
  Upward.waitForEvent = [](plat::Event& event, int ms) {
    command->End();
    return event.wait(ms);
  };
  EXPECT_EQ(Move(5000), axisFailed);
  // Upward outlives the test, and a hook left in it would use a scope that no longer exists.
  Upward.waitForEvent = nullptr;
  EXPECT_FALSE(motor->IsRequested(0, TWFmotion::move));
}

TEST_F(Axis, SeveralAxesAreWaitedForTogether) {
  // The null driver and axis 5, which Motor does not use, do not hold up a wait for all.
  const TWFaxisRef axes[] = {{motor, 0}, {nullptr, 0}, {motor, 1}, {motor, 5}};
  EXPECT_EQ(Move(0, 7, 0), axisStarted);
  EXPECT_EQ(Move(0, 8, 1), axisStarted);
  EXPECT_EQ(TWFauto_WaitAxisArray(plat::forever, axes, TWFwaitFor::all), axisDone);
  EXPECT_EQ(motor->axes[0].position, 7);
  EXPECT_EQ(motor->axes[1].position, 8);

  motor->duration = -1;
  EXPECT_EQ(Move(0, 9, 1), axisStarted);
  // One finished axis is enough here: axis 0 rests while axis 1 still moves.
  EXPECT_EQ(TWFauto_WaitAxis(plat::forever, {{motor, 1}, nullptr, motor}), axisDone);
  EXPECT_EQ(TWFauto_WaitAxisArray(20, axes, TWFwaitFor::all), axisTimeout);
  motor->StoreError(1, errorFollowing);
  EXPECT_EQ(TWFauto_WaitAxis(noWait, {{motor, 1}}), axisFailed) << "although it has not ended";
  EXPECT_EQ(Move(plat::forever, 1, 5), axisFailed) << "nobody serves that axis";

  motor->axes[1].ready = 1;
  // Bits follow the places in the list, not the axis numbers: axis 1 stands third and gives 0b100.
  EXPECT_EQ(TWFauto_AxisMask({motor, nullptr, {motor, 1}}), 0b100u);
  motor->axes[0].ready = 1;
  EXPECT_EQ(TWFauto_DriverMask({nullptr, motor}), 0b10u);
}

TEST_F(Axis, ARequestAtTheLastMomentIsNeitherLostNorTakenForDone) {
  motor->duration = 0;
  for (int target = 1; target <= 1000; ++target) {
    if (target % 3 == 0) (void)Move(0, -1);  // replaced at once, or just as it ends
    ASSERT_EQ(Move(plat::forever, target), axisDone);
    // A position of -1 would mean that the wait had ended with the replaced request.
    ASSERT_EQ(motor->axes[0].position, target);
  }
}

TEST_F(Axis, AWithdrawnJogEndsThoughItNeverBegan) {
  for (int i = 0; i < 200; ++i) {
    ASSERT_EQ(TWFauto_Jog(0, motor, 0, true, 1, 50, 10, 10), axisStarted);
    // On odd passes the jog may be taken back before Motor has fetched it. The wait for the off
    // has to end either way.
    if (i % 2 != 0) motor->Stop(0);
    ASSERT_EQ(TWFauto_Jog(plat::forever, motor, 0, false, 0, 0, 0, 0), axisDone);
  }
}
