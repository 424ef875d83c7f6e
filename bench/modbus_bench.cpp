// A poll that is due in every cycle, against a server of libmodbus. Every cycle is to send one, and from
// the request to its stored answer may take at most twice the round trip of libmodbus's own client, in the
// median. The two take turns, at the same priority. The only argument is the time in seconds (5).

#include <cstdio>
#include <cstdlib>
#include <vector>

#include "figures.h"
#include "frameworklib/core/app.h"
#include "platform/clock.h"
#include "platform/threads/thread.h"
#include "support/machine_network.h"
#include "support/modbus_driver.h"
#include "support/peers/libmodbus_server.h"

namespace {

constexpr int ourPlc = 52, theirPlc = 54;

double MedianUs(std::vector<std::int64_t>& ticks) {
  return 1e6 * Quantile(ticks, 0.5) / plat::ticks_per_second;
}

}  // namespace

int main(int argc, char** argv) {
  const int cycles = (argc > 1 ? std::atoi(argv[1]) : 5) * 1000;
  const MachineNetwork network;
  TWFapp app;
  LibmodbusServer ours(ourPlc), theirs(theirPlc);
  ModbusDriver driver(ourPlc);
  driver.periodsMs = {0, 60'000, 60'000};
  // Without outputs every request is a poll, and every answer wakes the cycle.
  driver.device->txCount = 0;
  const LibmodbusContext client = LibmodbusAt(theirPlc);
  if (modbus_connect(client.get()) != 0 || !TheBus.Connect({})) {
    std::puts("no connection");
    std::_Exit(1);
  }
  plat::sleep_ms(500);

  std::vector<std::int64_t> ourTimes, theirTimes;
  const std::uint32_t before = driver.device->rxMessages;
  plat::Thread("automation", plat::Priority::highest, [&] {
    plat::PeriodicTimer timer(1000);
    for (int i = 0; i < cycles; ++i) {
      timer.wait();
      TheBus.pdoEvent.reset();
      std::int64_t begin = plat::ticks();
      TheBus.TransmitPDOs();
      if (TheBus.pdoEvent.wait(1000)) ourTimes.push_back(plat::ticks() - begin);

      timer.wait();
      std::uint16_t registers[4];
      begin = plat::ticks();
      if (modbus_read_registers(client.get(), 0, 4, registers) == 4)
        theirTimes.push_back(plat::ticks() - begin);
    }
  }).join();
  const int answers = static_cast<int>(driver.device->rxMessages - before);
  modbus_close(client.get());
  TheBus.Disconnect();
  TheBus.Free();

  Report("cycles without an answered request", cycles - answers, "", {Limit::atMost, 0},
         fmt::format("of {}", cycles));
  ReportRatio("from a request to its stored answer", MedianUs(ourTimes), "libmodbus", MedianUs(theirTimes),
              "us", {Limit::atMost, 2});
}
