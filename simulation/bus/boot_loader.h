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

/// Plays the boot loader of a node, which receives new firmware for it. CanNodes must have put the node onto
/// the CAN bus. The loader gives the node the object 0x4800. When a master writes 40 there, the node falls
/// silent, and the loader greets the master once a second until the master answers. The node boots again when
/// its new firmware has arrived. After a transfer that breaks off, the loader greets anew. It gives up a
/// master that says nothing for 3 s. The loader lives on a thread of its own, in real time. Any thread may
/// call.
///
/// The loader finds no version in the firmware. So a test that expects an update sets the node's new version
/// itself:
///
///     sim::BootLoader loader(unit, sim::BootLoader::Protocol::blocks);
///     loader.on_firmware([&](const auto&) { unit->set_version(111); return true; });
class BootLoader {
 public:
  /// How the firmware is sent after the greeting.
  enum class Protocol {
    lines,   ///< for boards: the lines of the file. The answer to each is the sum of all bytes so far.
    blocks,  ///< for legacy units: a stream of binary records. Every 80 bytes are answered with their sum.
  };
  /// The firmware as it was sent: its lines with their CR LF, or the address and data of each binary record.
  using Records = std::vector<Bytes>;

  /// Throws std::runtime_error when there is no CAN bus.
  BootLoader(std::shared_ptr<Node> node, Protocol protocol);
  ~BootLoader();

  /// Begins without the request of a master, as in a node that has lost its firmware.
  void enter();
  /// Returns the last firmware that arrived whole and was accepted.
  [[nodiscard]] Records firmware() const { return firmware_.get(); }

  /// Gets firmware that has arrived whole, on the loader's thread. The hook may still refuse it by returning
  /// false.
  using FirmwareHook = std::function<bool(const Records& records)>;
  void on_firmware(FirmwareHook hook) { firmware_hook_.set(std::move(hook)); }
  /// Plays a fault, as CanNodes::tamper() does. The function sees the loader's frames, on the loader's
  /// thread.
  void tamper(CanNodes::Tampering tampering) { tampering_.set(std::move(tampering)); }

 private:
  /// The body of the loader's thread.
  void live();
  // The next three return false when the master gives up, or says something unexpected.
  /// Greets the master, and waits until both agree to begin.
  [[nodiscard]] bool greet();
  /// Receives the firmware by one of the two protocols, and installs it.
  [[nodiscard]] bool take_lines();
  [[nodiscard]] bool take_blocks();
  /// Keeps the firmware unless the hook refuses it.
  [[nodiscard]] bool install(const Records& records);

  void send(std::initializer_list<std::uint8_t> bytes);
  /// Returns the data of the master's next frame. Returns nothing when `limit` is ready before a frame comes,
  /// or when the loader is to end.
  [[nodiscard]] Bytes receive(plat::Waitable& limit);
  /// Returns the data of the master's next frame, or nothing when the master says nothing for 3 s.
  [[nodiscard]] Bytes receive();

  const std::shared_ptr<Node> node_;
  const Protocol protocol_;
  const std::unique_ptr<plat::CanPort> port_;  ///< started only while the node is in its boot loader
  /// Set when the node is to enter its boot loader. The node shares the event, because it may outlive this
  /// object.
  const std::shared_ptr<plat::Event> entered_ = std::make_shared<plat::Event>();
  plat::Guarded<Records> firmware_;
  plat::Guarded<FirmwareHook> firmware_hook_;
  plat::Guarded<CanNodes::Tampering> tampering_;
  plat::Event end_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

}  // namespace sim
