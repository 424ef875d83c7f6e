/*
 * Moves a simulated slide through its driver and checks the result, the simulated time it took and
 * the errors. A move becomes a request that the driver picks up in its cycle: it writes the target
 * as an object, sets the run bit in its output image, and compares the position in its input image
 * until the slide has arrived. Firmware packages are tried out through the driver's
 * initialisation. After a stop the tests add a new driver before they start again.
 */
#include "support/rig.h"
#include "support/operator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr std::uint16_t targetObject = 0x607A, positionObject = 0x6064, runObject = 0x6040,
                        versionObject = 0x100A;

/// Goes one unit in a millisecond towards its target while it is told to run. Its process data have other
/// numbers than their identifiers suggest.
class Slide : public sim::Node {
 public:
  explicit Slide(int id) : Node(id) {
    define(targetObject, 0, sim::Bytes(4));
    define(positionObject, 0, sim::Bytes(4));
    define(runObject, 0, sim::Bytes(1));
    define(versionObject, 0, {100});
    // Position and run flag travel as process data, 32 and 8 bits wide. The target is mapped
    // nowhere, so the driver has to write it as an object.
    map_sent(3, 0x180, {{positionObject, 0, 32}});
    map_received(4, 0x200, {{runObject, 0, 8}});
  }

 private:
  void work() override {
    const std::int64_t now = plat::ticks_ms();
    // The time is taken over even while the slide stands still. Otherwise the first step after a
    // rest would cover the whole rest at once.
    const auto ms = static_cast<int>(now - std::exchange(workedAt_, now));
    if (get<int>(runObject) == 0) return;
    // Limiting the step to the elapsed time lets it end on the target, not beyond: after 5 ms with
    // target -300, 0 becomes -5 and -298 becomes -300.
    const int position = get<int>(positionObject);
    set(positionObject, 0, position + std::clamp(get<int>(targetObject) - position, -ms, ms));
  }
  std::int64_t workedAt_ = plat::ticks_ms();
};

class SlideDriver : public TWFdrv {
 public:
  explicit SlideDriver(std::string_view address) : TWFdrv("Slide", 5) {
    device = TheBus.CreateDevice(Name(), address, *this);
    device->AddRxPDO(&status_, 0, ACC_RXPDO::latestValue);
    device->AddTxPDO(&command_);
    device->nodeOptions = ACC_DEV::nodeGuarding;
    device->firmwareName = "SLIDE";
    UseAxis(0);
  }

  // Reads the version as a single byte and hands it to UpgradeFirmware, whose result is also that
  // of the initialisation. A read that returns 0 ends it early.
  int InitDevice() override {
    std::uint8_t number = 0;
    if (device->ReadSdo(versionObject, 0, std::span(&number, 1)) == 0) return initFailed;
    plat::sleep_ms(2000);  // as for a warm start
    return device->UpgradeFirmware(number, packages, installer);
  }

  void Process() override {
    axes[0].position = static_cast<std::int32_t>(status_.Get(ACC_FIELD::Dword(0).Signed()));
    // The target is written before the run bit enters the image below, so the slide does not set
    // off for an old one. While a request is held, no other is fetched.
    if (!request_ && (request_ = NextRequest(0))) WriteSdo(targetObject, 0, 4, axes[0].moveTarget);
    // The request is emptied before Finish is called, so the run bit drops in this same cycle.
    if (request_ && axes[0].position == axes[0].moveTarget) Finish(0, std::exchange(request_, {})->ticket);
    command_.Set(ACC_FIELD::Bit(0), request_.has_value());
  }
  void Unload() override { command_.Store(0); }

  ACC_DEV::Packages packages = ACC_DEV::Packages::newer;
  ACC_DEV::Installer installer;

 private:
  ACC_IMAGE status_, command_;
  std::optional<Request> request_;
};

constexpr const char* direct = "ixxat_can:8";
constexpr const char* behindGateway = "tarn_iob:2->can1:8";

// Waits for the end of the move. With a timeout of 0 it only starts it and returns axisStarted; a
// wait that runs out gives axisTimeout.
TWFaxisResult Move(const TWFdrvPtr& driver, int target, int timeout = plat::forever) {
  return TWFauto_Move(timeout, driver, 0, 0, target, 0, 0, 0, 0);
}

// Rig is a base class, so it is complete before the members below call Attach and Add.
struct TestRig : testing::Test, Rig {
  std::shared_ptr<SlideDriver> AddSlide(const char* address) {
    return Add(std::make_shared<SlideDriver>(address));
  }

  std::shared_ptr<Slide> slide = Attach(direct, std::make_shared<Slide>(8));
  std::shared_ptr<SlideDriver> driver = AddSlide(direct);
};

}  // namespace

TEST_F(TestRig, RunsTheMachineWhileTheTestWaits) {
  // Both nodes have the number 8 but sit on different buses; Node(8) has to find the directly
  // attached one.
  const auto far = Attach(behindGateway, std::make_shared<Slide>(8));
  const auto second = AddSlide(behindGateway);
  ASSERT_TRUE(Start());
  EXPECT_EQ(TheBus.Node(8), driver->device.get());

  const std::int64_t begin = Now();
  EXPECT_EQ(Move(second, -300, 0), axisStarted);
  EXPECT_EQ(Move(driver, 1000), axisDone);
  EXPECT_EQ(Now() - begin, 1003) << "a cycle to begin, an object for each, and the way";
  EXPECT_EQ(far->get<int>(positionObject), -300);
  EXPECT_EQ(Move(driver, 0, 250), axisTimeout);
  EXPECT_EQ(Now() - begin, 1253);

  // From -300 the way is 300'300 units, at one a millisecond.
  periodMs = 50;
  EXPECT_EQ(Move(second, 300'000), axisDone) << "five minutes";
  far->raise({.code = 0x8110});
  Step();
  EXPECT_EQ(second->device->emergency.get().code, 0x8110);
  EXPECT_THAT(Errors(), IsEmpty());

  // The move needs about five seconds, more than the patience allows, so the wait throws instead
  // of going on.
  patienceMs = 1000;
  EXPECT_THROW(Move(driver, 5000), std::runtime_error);
}

TEST_F(TestRig, OtherThreadsWaitToo) {
  ASSERT_TRUE(Start());
  auto result = AsOperator([&] { return Move(driver, 50); });
  EXPECT_EQ(Await(result), axisDone);
}

TEST_F(TestRig, APulledCableEndsTheCycle) {
  ASSERT_TRUE(Start());
  const std::int64_t begin = Now();
  // Runs while Move waits. The loss is noticed about 2000 ms after the pull.
  After(100, [&] { PullCable(*slide); });
  EXPECT_EQ(Move(driver, 100'000), axisFailed);
  EXPECT_NEAR(Now() - begin, 100 + 2000, 110);
  EXPECT_THAT(Errors(), ElementsAre("419/0/8"));
  EXPECT_FALSE(IsRunning());

  Stop();
  driver = AddSlide(direct);
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("419/0/8", "407/0/8"));
}

TEST_F(TestRig, TheEndOfTheCycleReachesWaitersAndNodes) {
  ASSERT_TRUE(Start());
  After(100, [&] { Stop(); });
  EXPECT_EQ(Move(driver, 100'000), axisFailed);
  EXPECT_EQ(slide->get<int>(runObject), 0);
  driver = AddSlide(direct);
  ASSERT_TRUE(Start());
  EXPECT_EQ(Move(driver, 0), axisDone);
}

// The firmware step of a driver's initialisation.

TEST_F(TestRig, APackageIsInstalledOnceWhereItIsWanted) {
  using enum ACC_DEV::Packages;
  std::vector<std::string> installed;
  network.onFirmware = [&](sim::Node&, const std::string& path) {
    installed.push_back(path);
    return true;
  };
  // The node reports version 100. Another name never counts; 99 is not newer but different, so it
  // is installed once and not again at the next start; 100 is equal; 101 is newer and makes two.
  const struct {
    const char* package;
    ACC_DEV::Packages wanted;
    std::size_t installed;  ///< in all
  } starts[] = {{"OTHER-0200", different, 0}, {"SLIDE-0099", newer, 0},     {"SLIDE-0099", different, 1},
                {"SLIDE-0099", different, 1}, {"SLIDE-0100", different, 1}, {"SLIDE-0101", newer, 2}};
  for (const auto& start : starts) {
    folder.write("Updates/" + std::string(start.package) + ".mhx", "S7");
    driver->packages = start.wanted;
    ASSERT_TRUE(Start()) << start.package;
    EXPECT_EQ(installed.size(), start.installed) << start.package;
    Stop();
    driver = AddSlide(direct);
  }
  EXPECT_THAT(app.logged("after the update to 101"),
              ElementsAre("Slide: version 100 after the update to 101"));
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(TestRig, AFailedUpdateEndsTheStartAndIsTriedAtTheNext) {
  folder.write("Updates/SLIDE-0101.mhx", "S7");
  network.onFirmware = [](sim::Node&, const std::string&) { return false; };
  EXPECT_FALSE(Start());

  driver = AddSlide(direct);
  // Being asked again shows that a failed package does not count as installed.
  driver->installer = [&](const std::string&) {
    EXPECT_FALSE(driver->device->connected) << "another program needs the bus";
    return initFirmwareInvalid;
  };
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("430", "429"));
}
