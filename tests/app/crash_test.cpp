// A program that has failed, whatever thread it was, leaves a machine that stands. With the real processes,
// and judged by the plant.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "support/eventually.h"
#include "support/host/virtual_display.h"
#include "support/simulated_run.h"

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

struct Fault {
  const char* thread;
  /// What moves, and how its button on the panel is touched.
  const char* axis;
  int x, y;
  enum Touch { tapped, held } touch;
};
constexpr int feedX = 387, feedY = 232, leftX = 399, leftY = 299;

struct Case {
  const char* name;
  const char* option;
  int model;
  Fault faults[2];
};
void PrintTo(const Case& example, std::ostream* out) {
  *out << example.name;
}

class Crash : public testing::TestWithParam<Case> {
 protected:
  [[nodiscard]] bool ShowsCrash() const {
    const std::string arguments =
        plat::read_file("/proc/" + std::to_string(run.ProgramId()) + "/cmdline").value_or("");
    return arguments.find("--crash-screen") != std::string::npos;
  }

  /// A second start finds axes that have kept their places, and needs only the touch.
  [[nodiscard]] bool GetsReady() const {
    const bool isReady = Eventually([&] {
      if (!run.ServesItsPanel()) return false;
      run.Tap(130, 330);
      std::this_thread::sleep_for(300ms);
      return run.IsReady();
    });
    std::this_thread::sleep_for(1s);  // the page follows at its next refresh
    return isReady;
  }

  const VirtualDisplay display;
  const SimulatedRun run{GetParam().option, display.name()};
};

TEST_P(Crash, HaltsTheMachineWhichWorksAgainAfterADoubleClick) {
  ASSERT_TRUE(Eventually([&] { return run.HasStarted(GetParam().model); }));
  for (const Fault& fault : GetParam().faults) {
    SCOPED_TRACE(fault.thread);
    ASSERT_TRUE(GetsReady());
    run.Press(fault.x, fault.y);
    if (fault.touch == Fault::tapped) run.Release(fault.x, fault.y);
    const std::string speed = std::string(fault.axis) + ".speed";
    // A press from afar lasts for as long as somebody looks.
    ASSERT_TRUE(Eventually([&] { return run.ServesItsPanel() && run.Value(speed) != 0; }));

    const int program = run.ProgramId();
    ASSERT_TRUE(run.LetFail(fault.thread));
    std::this_thread::sleep_for(1s);
    const double place = run.Value(fault.axis);
    ASSERT_TRUE(Eventually([&] { return ShowsCrash(); }));
    EXPECT_EQ(run.ProgramId(), program);
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(run.Value(fault.axis), place);

    const std::string click =
        "DISPLAY=" + display.name() + " xdotool mousemove 300 300 click --repeat 2 --delay 50 1";
    EXPECT_TRUE(Eventually([&] {
      return std::system(click.c_str()) == 0 && run.ProgramId() != program && run.ProgramId() != 0;
    }));
  }
  EXPECT_TRUE(GetsReady());

  std::size_t reports = 0;
  for (const auto& file :
       fs::recursive_directory_iterator(run.folder.path() / std::to_string(GetParam().model))) {
    const std::string name = file.path().string();
    EXPECT_EQ(name.find(".old"), std::string::npos) << name << " was damaged and set aside";
    if (name.ends_with(".log"))
      reports += plat::read_file(name).value_or("").find("FATAL ERROR") != std::string::npos;
  }
  EXPECT_EQ(reports, std::size(GetParam().faults));
}

constexpr Fault::Touch tapped = Fault::tapped, held = Fault::held;
const Case cases[] = {
    {"ModelBehindAGateway",
     "-vx4e'17",
     11,
     {{"pending", "belt", feedX, feedY, tapped}, {"gateway", "x", leftX, leftY, held}}},
    {"LegacyModel",
     "-vxk3",
     3,
     // The arrow first takes the carriage out of the capping, by a move that the unit carries out by itself.
     {{"automation", "belt", feedX, feedY, tapped}, {"ELKfw", "x", leftX, leftY, held}}},
};
INSTANTIATE_TEST_SUITE_P(, Crash, testing::ValuesIn(cases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
