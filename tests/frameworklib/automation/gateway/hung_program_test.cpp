/*
 * Runs a program in a child process against a simulated gateway and checks that its board's output
 * goes off when that program stands still without having ended. The gateway and the board live in
 * the test's own process, and the child finds them through a settings file named in its
 * environment. The gateway has to be on before the child starts, because the child gives up if it
 * can't connect.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/settings.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/boards/plain_node.h"
#include "simulation/devices/boards/plain_tables.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"
#include "support/machine_network.h"

namespace {

/// A program in a process of its own, which finds the simulated gateways where this one has them.
struct OtherProgram {
  explicit OtherProgram(const TemporaryFolder& folder) {
    std::string settings;
    for (const int port : {50'000, 50'001})
      settings += fmt::format("port.{} = {}\n", port, plat::host_port(port));
    folder.write("host.conf", "network.2.1 = 127.1\n" + settings);
    // The child inherits the environment as it is at its start, so the variable is set just for
    // that call.
    setenv("ELKFW_HOST_CONF", (folder.path() / "host.conf").c_str(), 1);
    plat::RunOptions options;
    options.folder = folder.path();
    options.output = [this](char c) { said += c; };
    auto why = plat::RunResult::Outcome::running;
    const std::filesystem::path own = plat::program_path();
    process = plat::Child::start({own.parent_path() / "gateway_user"}, options, why);
    unsetenv("ELKFW_HOST_CONF");
    EXPECT_TRUE(process);
  }
  ~OtherProgram() {
    process->kill();
    (void)process->wait();
  }

  [[nodiscard]] bool IsReady() {
    // The end of the child also ends the wait, so a failed connection gives false at once, with
    // nothing said.
    return Eventually([&] { return process->wait(0) || said == "ready\n"; }) && said != "";
  }

  std::string said;
  std::unique_ptr<plat::Child> process;
};

}  // namespace

TEST(HungProgram, StopsItsMachine) {
  const TemporaryFolder folder;
  const MachineNetwork network;
  const auto board = std::make_shared<sim::PlainNode>(7, sim::iob224());
  sim::Gateway gateway(1);
  gateway.attach(0, board);
  ASSERT_TRUE(gateway.power_on());
  OtherProgram program(folder);
  ASSERT_TRUE(program.IsReady());
  ASSERT_TRUE(Eventually([&] { return board->output(1); }));
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_TRUE(board->output(1));

  // SIGSTOP freezes the process but leaves its connections open, so only its silence can tell the
  // gateway.
  kill(program.process->id(), SIGSTOP);
  EXPECT_TRUE(Eventually([&] { return !board->output(1); }));
}
