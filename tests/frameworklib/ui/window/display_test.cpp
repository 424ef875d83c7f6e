#include "frameworklib/ui/window/display.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <QByteArray>
#include <array>
#include <optional>
#include <string_view>
#include <thread>

#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/wnd.h"
#include "platform/network/socket.h"
#include "platform/processes/program.h"
#include "support/eventually.h"
#include "support/host/reserved_port.h"

namespace {

/// Has the next display use that platform of Qt's.
class ChosenPlatform {
 public:
  explicit ChosenPlatform(const QByteArray& name) { qputenv("QT_QPA_PLATFORM", name); }
  ~ChosenPlatform() { before_.isNull() ? qunsetenv("QT_QPA_PLATFORM") : qputenv("QT_QPA_PLATFORM", before_); }

 private:
  const QByteArray before_ = qgetenv("QT_QPA_PLATFORM");
};

}  // namespace

TEST(Display, LeavesARequestToEndToTheProgram) {
  // Without a frame buffer it has no screen, but takes the signals all the same.
  const ChosenPlatform platform("linuxfb");
  // Without input devices, as Qt never frees what it keeps of them.
  qputenv("QT_QPA_FB_DISABLE_INPUT", "1");
  plat::Event& asked = plat::termination_request();
  {
    const TWFdisplay display;
    raise(SIGTERM);
  }
  EXPECT_TRUE(asked.is_set());
  asked.reset();
}

#ifndef __SANITIZE_ADDRESS__  // Qt never frees what it keeps of such a screen
/// Qt hides the windows of a screen that is worked over the network as it does on a bare frame buffer.
TEST(Display, AKeyThatWaitsWhenAWindowEndsHarmsNothing) {
  using namespace std::string_view_literals;
  struct Window : TWFwnd {
    Window() : TWFwnd(nullptr) {}
    void OnCommand(const TWFcommand&) override {}
  };
  const ReservedPort port;
  const ChosenPlatform platform("vnc:port=" + QByteArray::number(port.number()));
  const TWFdisplay display;
  std::optional<Window> window(std::in_place);
  window->show();

  plat::TcpSocket socket;
  plat::Event hasTyped;
  const std::jthread viewer([&] {
    const plat::Endpoint screen = *plat::Endpoint::parse("127.0.0.1", port.number());
    ASSERT_TRUE(Eventually([&] { return socket.connect(screen, 5000) == 0; }));
    for (const auto word : {"RFB 003.003\n"sv, "\1"sv, "\4\1\0\0\0\0\0a"sv}) {
      std::array<std::byte, 64> answer{};
      EXPECT_EQ(socket.receive(answer).kind, plat::Transfer::data);
      EXPECT_EQ(socket.send(std::as_bytes(std::span(word))).kind, plat::Transfer::data);
    }
    hasTyped.set();
  });
  EXPECT_TRUE(UI_Wait(hasTyped, 10'000));
  UI_Sleep(100);  // Qt reads the key
  window.reset();
}
#endif
