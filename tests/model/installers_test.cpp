/*
 * Checks how SendPackageToNavigo delivers a file over TCP, with a listener in the test playing the
 * unit that receives it and then answers or just hangs up.
 */
#include "model/installers.h"

#include <gtest/gtest.h>

#include <future>

#include "platform/network/socket.h"
#include "platform/settings.h"
#include "support/host/reserved_port.h"
#include "support/host/temporary_folder.h"

namespace {

TEST(Installers, TheNavigoUnitGetsHeaderLengthAndFileAndHasToAnswer) {
  const TemporaryFolder folder;
  const ReservedPort port;
  const plat::SettingOverride ports("port.9102", std::to_string(port.number())),
      network("network.4.1", "127.1");
  folder.write("Navigo-2.exe", std::string(300, 'x'));
  EXPECT_EQ(SendPackageToNavigo("missing.exe"), NavigoTransfer::fileUnreadable);
  // Nothing listens on the port yet, so this check has to come before the listener is opened.
  EXPECT_EQ(SendPackageToNavigo("Navigo-2.exe"), NavigoTransfer::unitUnreachable);

  plat::TcpListener unit;
  ASSERT_EQ(unit.listen(plat::Endpoint{0, static_cast<std::uint16_t>(port.number())}, 1),
            plat::TcpListener::Failure::none);
  // Nine letters and seven zeros make 16 bytes; the length follows in four, lowest first: 0x012C =
  // 300. The explicit 20 keeps the zeros, at which the literal would otherwise end.
  const std::string expected = std::string("nv_update\0\0\0\0\0\0\0\x2C\x01\0\0", 20) + std::string(300, 'x');
  for (const bool answers : {true, false}) {
    // The sender needs a thread of its own, because accept and receive block this one.
    auto transfer = std::async(std::launch::async, SendPackageToNavigo, "Navigo-2.exe");
    const auto connection = unit.accept();
    std::string received;
    for (char byte = 0; received.size() < expected.size(); received += byte) {
      ASSERT_EQ(connection->receive(std::as_writable_bytes(std::span(&byte, 1))).size, 1u);
    }
    EXPECT_EQ(received, expected);
    if (answers) std::ignore = connection->send(std::as_bytes(std::span("k", 1)));
    connection->close();
    EXPECT_EQ(transfer.get(), answers ? NavigoTransfer::done : NavigoTransfer::brokenOff);
  }
}

}  // namespace
