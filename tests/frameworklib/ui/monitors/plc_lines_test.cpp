/*
 * Runs a simulated soft PLC beside a rig with one drive on shared memory, then reads the lines
 * that the automation's monitor adds for it. The same lines are checked as text, as JSON for a web
 * page, and through the action behind one of them, which clears the peak time.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "frameworklib/automation/softplc/plc_bus.h"
#include "frameworklib/http/resource.h"
#include "frameworklib/ui/monitors/auto_monitor.h"
#include "platform/processes/program.h"
#include "simulation/devices/controllers/soft_plc.h"
#include "support/host/own_areas.h"
#include "support/rig.h"

namespace {

using testing::HasSubstr;

struct JsonPage : TWFhttpview {
  TWFhttpResult Handle(const TWFhttpRequest&) override {
    TWFautoMonitor::WriteJson(*this);
    return TWFhttpResult::done;
  }
};

TEST(AutoMonitor, ShowsTheSoftPlcAndResetsItsTimes) {
  const OwnAreas areas;
  // The test's own process stands for the PLC's service.
  const plat::SettingOverride service(
      "service.CODESYS Control RTE V3",
      "process:" + std::filesystem::path(plat::program_path()).filename().string());
  sim::SoftPlc plc;
  Rig rig;
  // Whenever the program waits, 20 ms pass and the PLC scans once. Without this neither the clock
  // nor the PLC would move on while Start waits for an answer.
  rig.clock.on_wait([&] {
    rig.clock.advance_ms(20);
    plc.scan();
  });
  const auto drive = rig.Add(std::make_shared<TWFdrv>("Drive", 3));
  drive->device = TheBus.CreateDevice("Drive", "shm:2->7", *drive);
  drive->device->AddRxPDO();
  drive->device->AddTxPDO();
  ASSERT_TRUE(rig.Start());
  rig.Step();
  rig.automation.statistics.plcInputWindow = 6;
  TheBus.Find<PLC_BUS>()->Boards().at(0)->statistics.txPeakUs = 9;

  TWFautoMonitor monitor;
  const auto lines = monitor.Lines();
  ASSERT_EQ(lines.size(), 15u);
  const auto text = [&](int line) { return lines[line].label + '|' + lines[line].value; };
  EXPECT_EQ(text(10), "Drive (shm)|");
  EXPECT_THAT(text(12), HasSubstr("- Ads Monitor [2] -"));
  EXPECT_EQ(text(13), "Total tx/rx:|0 / 6");
  EXPECT_EQ(text(14), "Tx- Avg / Peak:|0 / 9 us");
  EXPECT_THAT(JsonPage().Invoke({}).body,
              AllOf(HasSubstr(R"({ "id" : "l14", "val" : "     0 / 9" },)"), Not(HasSubstr(R"("l10")"))));
  // Lines returns copies of the texts, so the cleared peak is seen in a new call, not in lines.
  lines[14].action();
  EXPECT_EQ(monitor.Lines()[14].value, "0 / 0 us");
}

}  // namespace
