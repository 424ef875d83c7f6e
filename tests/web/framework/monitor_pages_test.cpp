#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "platform/clock.h"
#include "support/watched_machine.h"
#include "web/web_pages.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::Pair;

class MonitorPages : public WebPages {
 protected:
  using Cells = std::map<std::string, std::string>;

  void SetUp() override {
    WebPages::SetUp();
    ASSERT_TRUE(machine.Start(TWFauto::Pace::stepped));
  }

  static std::string Page(const std::string& path) { return BodyOf(Get(path, levelDeveloper)); }
  /// As a reader of JSON that nobody here wrote finds them.
  static Cells CellsOf(const std::string& path, const char* array = "pair") {
    const QJsonValue elements = Json(BodyOf(Get("/json" + path)))[array];
    EXPECT_TRUE(elements.isArray()) << path;
    Cells cells;
    for (const QJsonValue one : elements.toArray()) {
      cells[one["id"].toString().toStdString()] = one["val"].toString().toStdString();
    }
    return cells;
  }
  [[nodiscard]] WatchedMachine::Driver& Driver() { return *machine.drivers.front(); }

  plat::TestClock clock{{1'700'000'000, 0}, 100};
  WatchedMachine machine;
};

TEST_F(MonitorPages, AnInputOfTheDeviceShowsInItsCell) {
  machine.boards[0]->set_input(machine.digitalIn, 1, true);
  machine.boards[0]->set_analog_input(machine.analog, 1, -2);
  ASSERT_TRUE(
      Eventually([&] { return machine.automation.Step() && Driver().door && Driver().pressure == -2; }));

  // The gap after the door has a row's number and no row.
  EXPECT_THAT(CellsOf("/pdo_monitor?id=0", "bits"),
              testing::IsSupersetOf({Pair("c1r1", "Inputs"), Pair("c1r2", "RX1: 0x0000000000000001"),
                                     Pair("c1r3", "\u2B24"), Pair("c1r5", "\u25EF"), Pair("c1r7", "-2"),
                                     Pair("c2r2", "TX1: 0x0000000000000000")}));
  const std::string page = Page("/pdo_monitor?id=0");
  EXPECT_THAT(page, HasSubstr("<td class='item'>Lid</td><td class='bit' id=c1r5 width='15px'>&#x25EF</td>"
                              "<td width='65px'>bit 3</td></tr>\r\n"));
  EXPECT_THAT(page, HasSubstr("<td class='item'>Pressure</td><td colspan=2 id=c1r7 width='80px'>-2</td>"));
  EXPECT_THAT(page,
              testing::EndsWith("updatePage('json/pdo_monitor?id=0'));</script>\r\n</html></html>\r\n"));
  EXPECT_EQ(CellsOf("/phase_monitor"), (Cells{{"l0", "OPEN"}, {"l1", "SHUT"}, {"l2", ""}}));
  EXPECT_THAT(CellsOf("/pid_monitor?pid_index=0"),
              testing::IsSupersetOf({Pair("l1", "   -2.0%"), Pair("l3", "   11%"), Pair("l7", "   0.500")}));
}

TEST_F(MonitorPages, TheAutomationsValuesFindTheirLabels) {
  EXPECT_THAT(Get("/json/auto_monitor"), Not(HasSubstr("pair"))) << "no cycle has run";
  EXPECT_EQ(BodyOf(Get("/json/pid_monitor")), "");
  machine.automation.Step();
  auto& statistics = machine.automation.statistics;
  statistics.overruns = 3;
  statistics.maxCycle = 25'000;
  statistics.txPdoWindow = 4;
  statistics.rxPdoWindow = 0;  // the step may have received some
  statistics.driverRxPdo[1] = 5;
  statistics.plcInputWindow = 6;

  const std::string page = Page("/auto_monitor");
  Cells cells = CellsOf("/auto_monitor");
  const auto valueOf = [&](const std::string& label) {
    const std::string before = label + "</td><td style='width:90px;' id='";
    const std::size_t id = page.rfind(before) + before.size();
    return cells[page.substr(id, page.find('\'', id) - id)];
  };
  EXPECT_EQ(valueOf("Slow Cycles Counter:"), "3 (0%)");
  EXPECT_EQ(valueOf("Max Absolute Cycle Time:"), "   2.50 ms");
  EXPECT_EQ(valueOf("Total PDO:"), "     4 / 0");
  EXPECT_EQ(valueOf("Board 2:"), "     0 / 5");
  EXPECT_EQ(valueOf("Total tx/rx:"), "     0 / 6");
  EXPECT_THAT(page, HasSubstr("<td id='l901' style='width:150px;' colspan=2>Kp=0.500 Ki=0.000 Kff=0.000<"));
  EXPECT_EQ(cells["l901"], "Err:20.000 Out:10%");
  EXPECT_THAT(cells, testing::Contains(Pair("l20", "")));
}

TEST_F(MonitorPages, LinksChangeWhatIsLoggedAndWhatIsMissingHasNoRows) {
  machine.automation.Step();
  EXPECT_THAT(Page("/phase_monitor?toggle_log=0"),
              HasSubstr("class='on' onclick='location.replace(\"phase_monitor?toggle_log=0\")'"));
  EXPECT_THAT(Page("/pdo_monitor?id=0&log_level=4&toggle=%22rx%22"),
              HasSubstr("class='on' onclick='location.replace(\"pdo_monitor?id=0&log_level=4\")'"));
  EXPECT_TRUE(Driver().states.log && Driver().device->logRx && !Driver().device->logTx);

  for (const std::string index : {"-1", "2", "99999999999"}) {
    EXPECT_THAT(Page("/pdo_monitor?log_level=1&toggle=t&id=" + index), Not(HasSubstr("<tr>")));
    EXPECT_THAT(Page("/pid_monitor?pid_index=" + index),
                AllOf(HasSubstr("monitor ()"), Not(HasSubstr("Kp"))));
    EXPECT_THAT(CellsOf("/pdo_monitor?id=" + index, "bits"), testing::IsEmpty());
    EXPECT_THAT(CellsOf("/pid_monitor?pid_index=" + index), testing::IsEmpty());
  }
  EXPECT_EQ(Driver().debugLevel, 4);
}

TEST_F(MonitorPages, APostSetsALogOnlyWithBothKeysAndALogin) {
  const std::string both = R"({"log_id": 1, "log_enable": "TRUE"})";
  const auto post = [](const std::string& json, int level = levelTWAdministrator) {
    return Post("/json/phase_monitor", "application/json", json, level);
  };
  EXPECT_EQ(StatusLine(post(both, levelAdministrator)), "HTTP/1.1 401 Unauthorized");
  const struct {
    std::string json, reply;
    bool logs;
  } cases[] = {
      {"[1]", "Object expected\n", false},
      {"{\"log_id\": 1", "Failed to parse JSON: -3\n", false},
      {both, "", true},
      {R"({"log_id": 1})", "", true},
      {R"({"log_id": 1, "log_enable"})", "", true},
      {R"({"log_id": -2147483648, "log_enable": false})", "", true},
      {R"({"x": 2, "log_enable": false, "log_id": "1)" + std::string(200, ' ') + "\"}",
       "Unexpected key: x\nUnexpected key: 2\n", false},
  };
  for (const auto& [json, reply, logs] : cases) {
    EXPECT_EQ(BodyOf(post(json)), reply) << json;
    EXPECT_EQ(Driver().states.log, logs) << json;
  }
}

TEST_F(MonitorPages, NamesAreData) {
  const std::string name = "<i>\"%s\\";
  machine.automation.Step();
  const auto driver = std::make_shared<WatchedMachine::Driver>(name, "virtual_can:can0:9");
  driver->states.SetTitle(name, {name});
  driver->SetIoTable({{TWFio::title, name}, {TWFio::rxPdo + 1}, {1, name}, {8, name}});
  machine.automation.AddDriver(driver);
  for (const char* path :
       {"/auto_monitor", "/phase_monitor", "/pid_monitor?pid_index=2", "/pdo_monitor?id=2"}) {
    EXPECT_THAT(Page(path), AllOf(HasSubstr("&lt;i&gt;&quot;%s\\"), Not(HasSubstr("<i>")))) << path;
  }
  EXPECT_EQ(CellsOf("/phase_monitor")["l2"], name);
  EXPECT_EQ(CellsOf("/pdo_monitor?id=2", "bits")["c1r1"], "&lt;i&gt;&quot;%s\\");
}

}  // namespace
