/*
 * Helpers that drive TheBus and simulated nodes from a test. Cycles are repeated until a condition
 * holds, and a device's object reads and writes go straight to a node in the same process, whose
 * aborts become pending errors of the bus.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "frameworklib/automation/automation.h"
#include "simulation/bus/node.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"
#include "support/test_app.h"

/// Exchanges process data with the buses, as the cycle does, until `done` holds.
inline bool CycleUntil(const std::function<bool()>& done) {
  return Eventually([&] {
    TheBus.ReceivePDOs();
    TheBus.TransmitPDOs();
    return done();
  });
}

/// A device whose objects are those of a simulated node, on a bus that is always there.
class NodeDevice : public ACC_DEV {
 public:
  explicit NodeDevice(std::shared_ptr<sim::Node> simulated) : node_(std::move(simulated)) {
    node = node_->id();
    connected = true;
  }

  // An abort leaves accSdoWriteFailed with this node's number as the pending error; which abort it
  // was is not passed on.
  bool SendSDO(int index, int subIndex, std::span<const std::uint8_t> data) override {
    const auto abort =
        node_->write(static_cast<std::uint16_t>(index), static_cast<std::uint8_t>(subIndex), data);
    if (abort == sim::Abort::none) return true;
    TheBus.SetError(ACC_BUS::kindNone, accSdoWriteFailed, 0, node);
    return false;
  }
  // Returns the number of bytes copied, which the buffer limits: a value of 4 bytes read into 2
  // gives its first 2 and returns 2. An abort returns 0, and sets an error only if failures are to
  // be reported.
  int ReadSDO(int index, int subIndex, std::span<std::uint8_t> buffer, Failure failure) override {
    const auto reading = node_->read(static_cast<std::uint16_t>(index), static_cast<std::uint8_t>(subIndex));
    if (reading.abort != sim::Abort::none) {
      if (failure == Failure::reported) TheBus.SetError(ACC_BUS::kindNone, accSdoReadFailed, 0, node);
      return 0;
    }
    const std::size_t length = std::min(buffer.size(), reading.value.size());
    std::copy_n(reading.value.begin(), length, buffer.begin());
    return static_cast<int>(length);
  }

 private:
  const std::shared_ptr<sim::Node> node_;
};

/// A node that has booted.
inline std::shared_ptr<sim::Node> RunningNode(int id) {
  struct Nobody : sim::NodeListener {
    void on_boot_up() override {}
    void on_process_data(int, const sim::ProcessData&) override {}
    void on_emergency(const sim::Emergency&) override {}
  } nobody;
  auto node = std::make_shared<sim::Node>(id);
  node->run(nobody);
  return node;
}
