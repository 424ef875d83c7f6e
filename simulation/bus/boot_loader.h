#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <vector>

#include "platform/can/port.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"
#include "simulation/bus/can_node.h"

namespace sim {

/// The boot loader of a node that CanNodes has put onto the CAN bus. It gives the node object 0x4800; when a
/// master writes 40 there, the node falls silent and the loader greets once a second until it is answered.
/// With new firmware the node boots again. A transfer that breaks off leaves it in the loader, which greets
/// anew after 3 s. It lives on a thread of its own, in real time. Any thread may call.
///
/// Firmware says nothing of its version, so whoever expects an update tells the node:
///
///     sim::BootLoader loader(unit, sim::BootLoader::Protocol::blocks);
///     loader.on_firmware([&](const auto&) { unit->set_version(111); return true; });
class BootLoader {
 public:
  enum class Protocol {
    lines,   ///< of the boards: the file's lines, each answered with the sum of all so far
    blocks,  ///< of the legacy units: a stream of binary records, answered with a sum every 80 bytes
  };
  /// Lines with their CR LF, or of each binary record the address and the data.
  using Records = std::vector<Bytes>;

  /// Throws std::runtime_error when there is no CAN bus.
  BootLoader(std::shared_ptr<Node> node, Protocol protocol);
  ~BootLoader();

  /// Without a master's request, as in a node that has lost its firmware.
  void enter();
  /// The last that arrived whole and was accepted.
  [[nodiscard]] Records firmware() const { return firmware_.get(); }

  /// Called on the loader's thread with firmware that arrived whole; false refuses it after all.
  using FirmwareHook = std::function<bool(const Records& records)>;
  void on_firmware(FirmwareHook hook) { firmware_hook_.set(std::move(hook)); }
  /// As CanNodes::tamper(), for the loader's frames and on its thread.
  void tamper(CanNodes::Tampering tampering) { tampering_.set(std::move(tampering)); }

 private:
  void live();
  // False when the master gave up or said something else.
  [[nodiscard]] bool greet();
  [[nodiscard]] bool take_lines();
  [[nodiscard]] bool take_blocks();
  [[nodiscard]] bool install(const Records& records);

  void send(std::initializer_list<std::uint8_t> bytes);
  /// The data of the master's next frame. Empty when `limit` is ready first, or the loader is to end.
  [[nodiscard]] Bytes receive(plat::Waitable& limit);
  /// The same within a transfer.
  [[nodiscard]] Bytes receive();

  const std::shared_ptr<Node> node_;
  const Protocol protocol_;
  const std::unique_ptr<plat::CanPort> port_;  ///< started in the loader only
  const std::shared_ptr<plat::Event> entered_ = std::make_shared<plat::Event>();  ///< the node holds it too
  plat::Guarded<Records> firmware_;
  plat::Guarded<FirmwareHook> firmware_hook_;
  plat::Guarded<CanNodes::Tampering> tampering_;
  plat::Event end_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

}  // namespace sim
