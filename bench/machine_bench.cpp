// The simulator's own speed, with the largest model behind a connected gateway and all of its drives turning.
// Under the test's clock it is to run at least 20 times as fast as real time; in real time it is to take
// under 10 % of a core. The only argument is the time in seconds for which the second is measured (10).

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <thread>

#include "figures.h"
#include "platform/network/socket.h"
#include "platform/settings.h"
#include "simulation/bus/connection.h"
#include "simulation/bus/wire.h"
#include "simulation/machines/stepper.h"
#include "support/machine_network.h"

namespace {

using Seconds = std::chrono::duration<double>;
using std::chrono::steady_clock;

double processor_seconds(clockid_t whose) {
  timespec time{};
  clock_gettime(whose, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

/// A Corvina at work, and the least of a master: it asks for all process data and throws them away.
class Workshop {
 public:
  Workshop() {
    if (!machine.power_on().empty() || !connect(commands_, 50'000) || !connect(process_data_, 50'001)) {
      std::puts("The machine cannot be reached.");
      std::exit(1);
    }
    std::uint8_t index = 0;
    for (const sim::Station& station : machine.stations()) {
      const auto line = static_cast<std::uint8_t>(station.line.number);
      const auto node = static_cast<std::uint8_t>(station.node->id());
      command({sim::GatewayProgram::map_input, 0, 0, 0, ++index, 1, line, node, 255});
    }
    command({sim::GatewayProgram::set_operational});
    for (const char* drive : {"0:11", "0:12", "1:12", "1:14", "1:16", "0:1", "1:1"}) {
      sim::Node& node = machine.device(drive);
      static_cast<void>(node.write(0x60ff, 0, sim::to_bytes(std::int32_t{10})));
      static_cast<void>(node.write(0x6060, 0, sim::to_bytes(std::int8_t{3})));
      static_cast<void>(node.write(0x6040, 0, sim::to_bytes(std::uint16_t{0x0f})));
    }
    reader_ = plat::Thread("master", plat::Priority::normal, [this] {
      std::array<std::byte, 4096> data;
      while (process_data_.receive(data).kind == plat::Transfer::data) {
        master_seconds = processor_seconds(CLOCK_THREAD_CPUTIME_ID);
      }
    });
  }
  ~Workshop() { process_data_.close(); }

 private:
  bool connect(plat::TcpSocket& socket, int port) {
    return socket.connect(*plat::Endpoint::parse(machine.gateway(1).address(), plat::host_port(port)),
                          1000) == 0;
  }
  void command(sim::GatewayProgram::Block block) {
    if (!sim::send_all(commands_, block) || !sim::receive_all(commands_, block)) std::exit(1);
  }

  const MachineNetwork network_;

 public:
  sim::Machine machine{sim::corvina};
  std::atomic<double> master_seconds = 0;  ///< of the processor, and none of the simulator's

 private:
  plat::TcpSocket commands_, process_data_;
  plat::Thread reader_;
};

double times_real_time() {
  constexpr int machine_seconds = 60;
  plat::TestClock clock;
  Workshop workshop;
  const auto begin = steady_clock::now();
  sim::Stepper(clock, workshop.machine).pass(1000 * machine_seconds);
  return machine_seconds / Seconds(steady_clock::now() - begin).count();
}

double share_of_a_core(int seconds) {
  const Workshop workshop;
  const double begin = processor_seconds(CLOCK_PROCESS_CPUTIME_ID);
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  return (processor_seconds(CLOCK_PROCESS_CPUTIME_ID) - begin - workshop.master_seconds) / seconds;
}

}  // namespace

int main(int argc, char** argv) {
  Report("the simulator under the test's clock", times_real_time(), "times", {Limit::atLeast, 20},
         "of real time");
  Report("the simulator in real time", 100 * share_of_a_core(argc > 1 ? std::atoi(argv[1]) : 10),
         "% of a core", {Limit::under, 10});
}
