// The tickets of an axis. The test itself is the driver's state machine, so every order of events can be had.

#include <gtest/gtest.h>

#include <future>

#include "frameworklib/automation/machine.h"
#include "support/operator.h"
#include "support/rig.h"

namespace {

// Hands out a driver that already uses axis 0 and is in its cycle. Both calls matter, because a
// request made outside the cycle is refused and Begin would then find nothing.
std::shared_ptr<TWFdrv> CycledDriver() {
  auto driver = std::make_shared<TWFdrv>("Motor", 3);
  driver->UseAxis(0);
  driver->EnterCycle();
  return driver;
}

// Here the test thread plays the driver. Begin takes the next request, Finish ends it by its
// ticket, and whoever waits for the result does so on another thread through Await.
class Requests : public testing::Test {
 protected:
  // Some tests have left the cycle already, so LeaveCycle has to bear a second call.
  ~Requests() override { motor->LeaveCycle(); }

  void Jog(bool on) { motor->Jog(0, on, 1, 50, 10, 10); }
  void Move(std::int32_t target) { motor->Move(0, 0, target, 1, 1, 1, 0); }
  // With no request waiting, value() throws, so a test stops here and does not go on with an empty
  // ticket.
  TWFdrv::Request Begin() { return motor->NextRequest(0).value(); }
  [[nodiscard]] bool IsDone() const { return motor->DoneEvent(0)->is_set(); }

  /// Runs `wait` on another thread, and returns when that has made a request of this kind.
  template <class F>
  std::future<TWFaxisResult> Await(TWFmotion motion, F wait) {
    // The ticket is read before the other thread starts. Read later, it could already be the new
    // one, and the wait below would see no change.
    const auto before = motor->CurrentRequest(0, motion).ticket;
    auto result = AsOperator(wait);
    EXPECT_TRUE(Eventually([&] { return motor->CurrentRequest(0, motion).ticket != before; }));
    return result;
  }
  // The lambda copies the driver pointer, so the driver lives as long as the thread that waits on
  // it.
  std::future<TWFaxisResult> AwaitMove(const TWFdrvPtr& driver, int axis = 0) {
    return Await(TWFmotion::move, [=] { return TWFauto_Move(patience, driver, axis, 0, 100, 1, 1, 1, 0); });
  }

  // Long enough that a wait ends by an event of the test. A wait that is meant to run out passes
  // its own small limit.
  static constexpr int patience = 60'000;
  const TWFmandate::Scope operator_{TWFmandate::Scope::Anew()};
  TestApp app;
  TWFdrvPtr motor = CycledDriver();
};

}  // namespace

TEST_F(Requests, AMoveOrHomingWithdrawsAHeldJog) {
  for (const TWFmotion motion : {TWFmotion::move, TWFmotion::home}) {
    Jog(true);
    const auto jog = Begin();
    // The new request withdraws the held jog at once, but the jog has begun and must still be
    // finished by its ticket before the next request can begin.
    motion == TWFmotion::move ? Move(100) : motor->Home(0, 1, 2);
    EXPECT_FALSE(motor->CurrentRequest(0, TWFmotion::jog).on);
    Jog(true);
    EXPECT_FALSE(motor->CurrentRequest(0, TWFmotion::jog).on) << "a task repeats its jog in vain";
    motor->Finish(0, jog.ticket);
    // The jog is over, yet the axis is not done, because the move or homing is still waiting.
    EXPECT_FALSE(IsDone());
    const auto next = Begin();
    EXPECT_EQ(next.motion, motion);
    motor->Finish(0, next.ticket);
    EXPECT_TRUE(IsDone());
  }
}

TEST_F(Requests, AWaitEndsWithTheResultOfItsOwnRequest) {
  auto failing = AwaitMove(motor);
  const auto first = Begin();
  motor->SetAxisError(0, 507);
  motor->Finish(0, first.ticket);
  // A second move runs to a good end before the first result is read. The first waiter must still
  // get the failure of its own ticket, not the latest state of the axis.
  Move(200);
  motor->Finish(0, Begin().ticket);
  EXPECT_EQ(failing.get(), axisFailed);
}

TEST_F(Requests, NoneIsStoredAfterTheCycleHasEnded) {
  Move(1);
  // Leaving the cycle also drops the move that was stored before it, so the axis ends up idle and
  // done although nobody finished anything.
  motor->LeaveCycle();
  Move(2);
  Jog(true);
  motor->Home(0, 1, 2);
  motor->Torque(0, true, 1, 2, 3);
  EXPECT_FALSE(motor->IsBusy(0));
  EXPECT_TRUE(IsDone());
}

TEST_F(Requests, OneThatComesJustAsTheCycleEndsIsNotTakenForDone) {
  struct Late : TWFdrv {
    Late() : TWFdrv("Late", 4) {
      UseAxis(0);
      EnterCycle();
    }
    // The cycle ends after TWFauto_Home has called the driver but before the base class can store
    // the request. Nothing is pending then, which must read as a failure and not as a finished
    // homing.
    void Home(int axis, std::int32_t value1, std::int32_t value2) override {
      LeaveCycle();
      TWFdrv::Home(axis, value1, value2);
    }
  };
  EXPECT_EQ(TWFauto_Home(patience, std::make_shared<Late>(), 0, 1, 2), axisFailed);
}

TEST_F(Requests, WhatHasFailedBeforeTheCycleDoesNotStartWithIt) {
  const auto early = std::make_shared<TWFdrv>("Early", 4);
  early->UseAxis(0);
  // This jog is asked for before EnterCycle. The release that follows reports failure, yet it
  // still has to clear the jog, or the axis would start to turn with the cycle.
  early->Jog(true, directionForward, 50, 10, 10);
  EXPECT_EQ(TWFauto_Jog(patience, early, 0, false, 0, 0, 0, 0), axisFailed);
  EXPECT_FALSE(early->IsJogging()) << "a release always counts";

  EXPECT_EQ(TWFauto_Jog(patience, early, 0, true, directionForward, 50, 10, 10), axisFailed);
  EXPECT_EQ(TWFauto_Move(patience, early, 0, moveAbsolute, 100, 1, 1, 1, 0), axisFailed);
  EXPECT_EQ(TWFauto_Home(patience, early, 0, 1, 2), axisFailed);
  early->EnterCycle();
  // None of the refused calls has left a request behind that the new cycle could pick up.
  EXPECT_FALSE(early->NextRequest(0));
}

TEST_F(Requests, ARefusalBesideAMotionNeitherTakesNorMakesItsError) {
  for (const bool moveFails : {true, false}) {
    auto result = AwaitMove(motor);
    const auto move = Begin();
    if (moveFails) motor->SetAxisError(0, errorFollowing);
    // A refusal is its own request, finished with an error in the middle of the move. It must not
    // use up the axis error meant for the move, nor pass its errorAxisParameter on to it.
    motor->Finish(0, motor->RequestOwn(0), errorAxisParameter);
    motor->Finish(0, move.ticket);
    EXPECT_EQ(result.get(), moveFails ? axisFailed : axisDone);
  }
}

TEST_F(Requests, AnErrorStaysWithItsMotionWhenTheNextIsAskedForJustThen) {
  // The error arrives once before and once after the second move is asked for. Either way it
  // belongs to the first, which is the one that has begun.
  for (const bool errorComesFirst : {true, false}) {
    auto failing = AwaitMove(motor);
    const auto first = Begin();
    if (errorComesFirst) motor->SetAxisError(0, errorMoveTimeout);
    auto good = AwaitMove(motor);
    if (!errorComesFirst) motor->SetAxisError(0, errorMoveTimeout);
    motor->Finish(0, first.ticket);
    EXPECT_EQ(failing.get(), axisFailed);

    const auto second = Begin();
    // Beginning the second move has cleared the axis error, so the old code cannot fail the new
    // motion.
    EXPECT_EQ(motor->axes[0].errorCode, 0);
    motor->Finish(0, first.ticket, errorDriverFault);  // once more, which counts for nothing
    motor->Finish(0, second.ticket);
    EXPECT_EQ(good.get(), axisDone);
  }
}

TEST_F(Requests, OneThatIsAbandonedFailsAndIsNeverBegunButALaterOneIs) {
  for (const bool hasBegun : {true, false}) {
    auto waiting = AwaitMove(motor);
    // When the move has not begun there is no ticket to finish, and the empty request only fills
    // the place.
    const auto move = hasBegun ? Begin() : TWFdrv::Request();
    motor->Abandon(0);
    EXPECT_EQ(waiting.get(), axisFailed);
    EXPECT_TRUE(IsDone()) << "the next may be asked for";
    EXPECT_FALSE(motor->CurrentRequest(0, TWFmotion::move).on);
    // The driver finishes late what was abandoned. This neither revives the request nor replaces
    // the errorMoveTimeout that Abandon has stored.
    if (hasBegun) motor->Finish(0, move.ticket);
    EXPECT_FALSE(motor->NextRequest(0));
    EXPECT_EQ(motor->Outcome(0), errorMoveTimeout);
    EXPECT_TRUE(app.errors().empty());
  }

  Jog(true);
  const auto jog = Begin();
  // Once its waiters are let go, the jog has nobody left to fail, so Abandon leaves it running.
  motor->LetWaitersGo(0, jog.ticket);
  motor->Abandon(0);
  EXPECT_TRUE(motor->IsJogging(0)) << "nobody waits for it";
  Move(300);
  motor->Finish(0, jog.ticket);
  motor->Finish(0, Begin().ticket);
  // The new move ends with 0, so the time-out stored by the earlier Abandon does not stick to the
  // axis.
  EXPECT_EQ(motor->Outcome(0), 0);
}

TEST_F(Requests, AMoveThatIsTakenOverEndsWithItsSuccessor) {
  auto replaced = AwaitMove(motor);
  auto request = Begin();
  // TakeOver returns false and leaves the request alone until a newer move waits. Then it writes
  // that move into the request, so the target goes from 100 to 200 without a stop in between.
  EXPECT_FALSE(motor->TakeOver(0, request));
  Move(200);
  EXPECT_EQ(request.target, 100);
  EXPECT_TRUE(motor->TakeOver(0, request));
  EXPECT_EQ(request.target, 200);
  // Finishing the request that was taken over also ends the wait for the move it replaced, with
  // the same error.
  motor->Finish(0, request.ticket, errorDriverFault);
  EXPECT_EQ(replaced.get(), axisFailed);
  EXPECT_EQ(motor->Outcome(0), errorDriverFault);
  EXPECT_TRUE(app.errors().empty()) << "stored, not raised";
}

TEST_F(Requests, AMoveThatIsNearlyThereLetsItsWaiterGo) {
  auto early = AwaitMove(motor);
  const auto request = Begin();
  // Only the wait ends here. The request itself goes on until Finish, so the axis is done and
  // still moving.
  motor->LetWaitersGo(0, request.ticket);
  EXPECT_EQ(early.get(), axisDone);
  EXPECT_TRUE(IsDone());
  EXPECT_TRUE(motor->IsMoving());
}

TEST_F(Requests, AJogWaitsForAMoveAndAHeldTorqueGivesWay) {
  motor->Torque(true, directionForward, 20, 1);
  const auto torque = Begin();
  Move(100);
  EXPECT_FALSE(motor->IsTorqueActive());
  motor->Finish(0, torque.ticket);
  const auto move = Begin();
  EXPECT_EQ(TWFauto_Jog(patience, motor, 0, false, 0, 0, 0, 0), axisDone) << "there is no jog to end";
  EXPECT_FALSE(IsDone()) << "the move goes on";
  // Unlike a move, a jog does not push out what is running. It is stored and begins after the move
  // is finished.
  Jog(true);
  motor->Finish(0, move.ticket);
  EXPECT_EQ(Begin().motion, TWFmotion::jog);
}

TEST_F(Requests, WhoReleasesAJogLearnsHowItEnded) {
  Jog(true);
  const auto jog = Begin();
  auto released = Await(TWFmotion::jog, [&] { return TWFauto_Jog(patience, motor, 0, false, 0, 0, 0, 0); });
  // The error set first is kept. The errorDriverFault handed to Finish afterwards does not replace
  // it.
  motor->SetError(errorJogTimeout);
  motor->Finish(0, jog.ticket, errorDriverFault);
  EXPECT_EQ(released.get(), axisFailed);
  EXPECT_EQ(motor->Outcome(0), errorJogTimeout);
}

TEST_F(Requests, ADriversOwnComesLastAndIsWithdrawnWhenItsTimeIsOver) {
  Move(100);
  // The own request is made while the move still waits, so the first Begin below gets the move and
  // the second the own one.
  auto own = Await(TWFmotion::own, [&] { return motor->RunOwnRequest(0, patience); });
  motor->Finish(0, Begin().ticket, errorMoveTimeout);
  EXPECT_FALSE(IsDone());
  // A pending own request keeps the axis from being done but does not count as busy.
  EXPECT_FALSE(motor->IsBusy());
  motor->Finish(0, Begin().ticket);
  EXPECT_EQ(own.get(), axisDone);

  // Nobody serves this request, so the wait of 1 runs out. The request must be withdrawn with it,
  // or a later NextRequest would start something no one waits for.
  EXPECT_EQ(motor->RunOwnRequest(0, 1), axisTimeout);
  EXPECT_FALSE(motor->NextRequest(0));
  EXPECT_TRUE(IsDone());
}

TEST_F(Requests, ADriverMadeOfOthersAnswersForThem) {
  // Axis 0 is moved through the motor and stands for it with an own request. Axis 1 is passed
  // straight on to axis 0 of the motor.
  struct Joint : TWFdrv {
    explicit Joint(TWFdrvPtr part) : TWFdrv("Joint", 4), motor(std::move(part)) {
      UseAxis(0);
      ForwardAxis(1, motor, 0);
      EnterCycle();
    }
    bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
              std::int32_t extra) override {
      if (axis != 0) return TWFdrv::Move(axis, mode, target, speed, acc, dec, extra);
      if (axes[0].ready == 0) {
        // Failing at once still needs a request, because its ticket carries the error to the
        // caller and to a later TWFauto_WaitDone.
        Finish(0, RequestOwn(0), errorMoveNotStarted);
        return false;
      }
      motor->Move(mode, target, speed, acc, dec, extra);
      RequestOwn(0);
      return true;
    }
    // The motor is asked, so that the joint shows axisMoving although it holds just an own request
    // itself.
    bool IsRequested(int, TWFmotion motion) const override { return motor->IsRequested(0, motion); }
    void Process() override {
      // The ticket is read before the outcome. In the other order, a move asked for in between
      // would be finished with the result of the one before.
      const Ticket ticket = CurrentRequest(0, TWFmotion::own).ticket;
      if (const auto code = motor->Outcome(0)) Finish(0, ticket, *code);
    }
    const TWFdrvPtr motor;
  };
  const TWFdrvPtr joint = std::make_shared<Joint>(motor);
  EXPECT_EQ(TWFauto_Move(patience, joint, 0, moveAbsolute, 1, 1, 1, 1, 0), axisFailed);
  EXPECT_FALSE(TWFauto_WaitDone(joint));

  joint->axes[0].ready = 1;
  auto together = AwaitMove(joint);
  EXPECT_EQ(joint->GetAxisState(), axisMoving);
  EXPECT_TRUE(joint->IsBusy());
  motor->Finish(0, Begin().ticket, errorFollowing);
  EXPECT_TRUE(Eventually([&] {
    joint->Process();
    return joint->Outcome(0) == errorFollowing;
  }));
  EXPECT_EQ(together.get(), axisFailed);

  auto alone = AwaitMove(joint, 1);
  EXPECT_FALSE(joint->DoneEvent(1)->is_set());
  motor->Finish(0, Begin().ticket);
  EXPECT_EQ(alone.get(), axisDone);
}

TEST(SteppedCycle, WhatItAsksOfAnAxisLeavesTheWaitOfItsThreadAlone) {
  Rig rig;
  const auto motor = rig.Add(std::make_shared<TWFdrv>("Motor", 3));
  motor->UseAxis(0);
  ASSERT_TRUE(rig.Start());
  // While the homing waits, a jog is released at 10 and the homing fails at 20. The release must
  // not end or replace that wait, which has to return the homing's failure.
  rig.After(10, [&] { motor->Jog(false, 0, 0, 0, 0); });
  rig.After(20, [&] { motor->Finish(0, motor->NextRequest(0)->ticket, errorFollowing); });
  EXPECT_EQ(TWFauto_Home(100, motor, 0, 1, 2), axisFailed);
}
