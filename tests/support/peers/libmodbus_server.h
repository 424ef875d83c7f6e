/*
 * Answers Modbus TCP requests from a register table, on a thread of its own and for one client at
 * a time. Set and Get reach the same table from the test's thread, so a mutex guards both them and
 * each reply. The destructor shuts the listening socket down, which makes the waiting accept fail
 * and lets the thread end before it is joined.
 */
#pragma once

#include <modbus/modbus.h>
#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "platform/files/descriptor.h"
#include "platform/settings.h"

using LibmodbusContext = std::unique_ptr<modbus_t, decltype(&modbus_free)>;

/// For either end of a connection to the PLC of that number.
[[nodiscard]] inline LibmodbusContext LibmodbusAt(int node, int net = 1) {
  const std::string address = plat::host_address("2.1." + std::to_string(net) + "." + std::to_string(node));
  return {modbus_new_tcp(address.c_str(), plat::host_port(502)), modbus_free};
}

/// A PLC with 112 holding registers whose side of the protocol is all libmodbus's. Its clients leave before
/// it ends.
class LibmodbusServer {
 public:
  explicit LibmodbusServer(int node, int net = 1) : context_(LibmodbusAt(node, net)) {}
  ~LibmodbusServer() { ::shutdown(listener_.get(), SHUT_RDWR); }

  void Set(int number, std::uint16_t value) {
    const std::scoped_lock lock(mutex_);
    registers_->tab_registers[number] = value;
  }
  [[nodiscard]] std::uint16_t Get(int number) {
    const std::scoped_lock lock(mutex_);
    return registers_->tab_registers[number];
  }
  /// Before each answer, in real time.
  void SetDelay(int ms) { delayMs_ = ms; }

 private:
  void Serve() {
    for (int listener = listener_.get(); modbus_tcp_accept(context_.get(), &listener) >= 0;) {
      std::uint8_t request[MODBUS_TCP_MAX_ADU_LENGTH];
      for (int length = 0; (length = modbus_receive(context_.get(), request)) > 0;) {
        // The delay runs before the lock is taken, so Set can still change a register meanwhile
        // and the answer carries the new value.
        std::this_thread::sleep_for(std::chrono::milliseconds(delayMs_));
        const std::scoped_lock lock(mutex_);
        modbus_reply(context_.get(), request, length, registers_.get());
      }
      modbus_close(context_.get());
    }
  }

  const LibmodbusContext context_;
  // Holding registers are the third count, so valid numbers for Set and Get are 0 to 111.
  const std::unique_ptr<modbus_mapping_t, decltype(&modbus_mapping_free)> registers_{
      modbus_mapping_new(0, 0, 112, 0), modbus_mapping_free};
  const plat::Descriptor listener_{modbus_tcp_listen(context_.get(), 1)};
  std::mutex mutex_;
  std::atomic<int> delayMs_ = 0;
  // Declared last, so that the thread starts when all that it uses exists and is joined before any
  // of that goes.
  std::jthread thread_{[this] { Serve(); }};
};
