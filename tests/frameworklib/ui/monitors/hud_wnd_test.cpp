/*
 * Checks the base class of the monitor windows through a small derived window, then the real
 * monitors as the panel's keys and the log's buttons toggle them, and last the port of the remote
 * panel. The derived window counts its drawings and notes each press as text, so one list shows
 * which part of the window took a click and in what order.
 */
#include "frameworklib/ui/monitors/hud_wnd.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/ui/monitors/hud_touch.h"
#include "frameworklib/ui/monitors/monitors.h"
#include "frameworklib/ui/panel/logwnd.h"
#include "frameworklib/ui/touched_panel.h"
#include "platform/network/socket.h"
#include "platform/settings.h"
#include "support/host/reserved_port.h"

namespace {

using testing::ElementsAre;

struct Probe : HUDwnd {
  using HUDwnd::ScreenSize;
  void Open(int x, int y) { HUDwnd::Open({x, y}, {500, 300}, "Probe", {}); }
  void DrawFrame(TWFdc& dc) override { DrawTitleButtons(dc, std::vector<TitleButton>{{"A"}, {"BB"}, {"C"}}); }
  void DrawValues(TWFdc&) override { ++drawings; }
  void OnClick(bool, TWFpoint point) override { presses.push_back("at " + std::to_string(point.y)); }
  void OnTitleButton(int index) override { presses.push_back("button " + std::to_string(index)); }

  int drawings = 0;
  std::vector<std::string> presses;
};

struct Hud : testing::Test {
  TouchedPanel touch;
  Probe probe;
  const TWFsize screen = Probe::ScreenSize();
};

TEST_F(Hud, OpensWhereItCanBeReached) {
  // Closes first, so that each call places the window anew.
  const auto opensAt = [&](int x, int y) {
    probe.Close();
    probe.Open(x, y);
    return probe.Window()->pos();
  };
  // A negative position counts from the far edge: the window is 500 wide, so -10 gives width - 500
  // - 10. Positions beyond the screen are pulled back until 100 by 20 pixels stay in reach, and
  // what is still not positive after counting back ends at 0.
  EXPECT_EQ(opensAt(-10, 10), QPoint(screen.width - 510, 10));
  EXPECT_EQ(opensAt(30, -20), QPoint(30, screen.height - 320));
  EXPECT_EQ(opensAt(5000, 5000), QPoint(screen.width - 100, screen.height - 20));
  EXPECT_EQ(opensAt(-screen.width, -screen.height), QPoint(0, 0));
  const plat::SettingOverride machine("panel_computer", "on");
  EXPECT_EQ(opensAt(-10, 10), QPoint(5, 5));
}

TEST_F(Hud, TellsItsPartsApartAndRefreshesWhileOpen) {
  probe.Open(50, 50);
  QWidget& window = *probe.Window();
  // Below the title a click goes to OnClick with its height. At 488 it meets the rightmost button,
  // C, which has index 2.
  Click(window, 30, 25);
  Click(window, 488, 10);
  ClickButton(probe, 0);
  SendPointer(window, QEvent::MouseButtonPress, {30, 10});
  // The pointer is given relative to the window, so moving from (30, 10) to (70, 30) shifts the
  // window from (50, 50) by 40 and 20. The drag adds nothing to the presses.
  SendPointer(window, QEvent::MouseMove, {70, 30});
  SendPointer(window, QEvent::MouseButtonRelease, {30, 10});
  EXPECT_THAT(probe.presses, ElementsAre("at 25", "button 2", "button 0"));
  EXPECT_EQ(window.pos(), QPoint(90, 70));

  probe.drawings = 0;
  // The values are drawn every half second, so one second gives two drawings. After the click in
  // the title's left corner has closed the window, the count must stand still.
  touch.Pass(1000);
  EXPECT_EQ(probe.drawings, 2);
  Click(window, 10, 10);
  touch.Pass(1000);
  EXPECT_FALSE(probe.IsOpen());
  EXPECT_EQ(probe.drawings, 2);
  EXPECT_TRUE(HudWindows().empty());
}

TEST_F(Hud, KeysAndLogButtonsOpenAndCloseTheMonitorsAlsoWithoutAMachine) {
  TWFmonitors monitors;
  TWFlogwnd log(touch.panel, 800);
  touch.app.login.set({.userName = "x", .userLevel = levelTWAdministrator});
  touch.panel.show();
  log.Overlay();
  HUDwnd* const windows[] = {&monitors.automation, &monitors.phases, &monitors.gateways};
  // The keys from F1 on and the log's buttons, 40 pixels apart, follow the same order as the
  // array. Each window is opened by its key and closed by its button.
  for (int i = 0; HUDwnd* const window : windows) {
    SendKey(touch.panel, Qt::Key_F1 + i);
    ASSERT_TRUE(window->IsOpen());
    EXPECT_GE(window->Window()->width(), 200);
    touch.Tap(700, 20 + 40 * i);
    EXPECT_FALSE(window->IsOpen());
    ++i;
  }

  SendKey(touch.panel, Qt::Key_F1);
  EXPECT_EQ(monitors.automation.Window()->geometry(), QRect(screen.width - 260, 10, 250, 165));
  SendKey(*monitors.automation.Window(), Qt::Key_F1);
  EXPECT_FALSE(monitors.automation.IsOpen()) << "the key counts also where a click has left the keyboard";
}

TEST_F(Hud, TheRemotePanelsPortClosesEveryConnection) {
  const ReservedPort port;
  // The fixed port is replaced by a reserved one, so the test does not depend on port 9201 being
  // free.
  const plat::SettingOverride setting("port.9201", std::to_string(port.number()));
  const plat::SettingOverride listen("listen", "127.0.0.1");
  touch.panel.StartRemotePanel(1);
  plat::TcpSocket clients[2];
  for (auto& client : clients)
    ASSERT_EQ(client.connect(*plat::Endpoint::parse("127.0.0.1", port.number()), 60'000), 0);
  for (auto& client : clients) {
    std::byte data[1];
    EXPECT_EQ(client.receive(data).kind, plat::Transfer::closed);
  }
  // The port is bound to one loopback address, so a connection to another one must fail.
  EXPECT_NE(plat::TcpSocket().connect(*plat::Endpoint::parse("127.0.0.2", port.number()), 60'000), 0);
}

}  // namespace
