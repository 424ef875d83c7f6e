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

/// Plays the boot loader of a node, the program that receives new firmware for the node. CanNodes must have
/// put the node onto the CAN bus. The loader gives the node the object 0x4800. When a master writes 40 there,
/// the node confirms that and falls silent. Then the loader greets the master once a second until the master
/// answers. The node boots again when its new firmware has arrived. When the transfer fails, the loader
/// greets anew. It also does so when a master that has answered the greeting then says nothing for 3 s. The
/// loader lives on a thread of its own, in real time. Any thread may call.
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
    /// Boards get the lines of the firmware file. The loader answers each line with the sum of all bytes so
    /// far.
    lines,
    /// Legacy units get a stream of binary records. The loader answers every 80 bytes with their sum.
    blocks,
  };
  /// The firmware as it was sent: its lines with their CR LF, or the address and data of each binary record.
  using Records = std::vector<Bytes>;

  /// Gives the node the object by which a master sends it into its boot loader, and starts the loader's
  /// thread. Throws std::runtime_error when there is no CAN bus.
  BootLoader(std::shared_ptr<Node> node, Protocol protocol);
  ~BootLoader();

  /// Sends the node into its boot loader without a master's request, as if it had lost its firmware.
  void enter();
  /// Returns the last firmware that arrived whole and was accepted.
  [[nodiscard]] Records firmware() const { return firmware_.get(); }

  /// A function that gets firmware as soon as it has arrived whole. The loader's thread calls the function,
  /// which may still refuse the firmware by returning false.
  using FirmwareHook = std::function<bool(const Records& records)>;
  void on_firmware(FirmwareHook hook) { firmware_hook_.set(std::move(hook)); }
  /// Begins a fault, or ends it with an empty function. The function sees each frame that the loader is about
  /// to send, on the loader's thread. It may change the frame, or return false to drop the frame.
  void tamper(CanNodes::Tampering tampering) { tampering_.set(std::move(tampering)); }

 private:
  /// The body of the loader's thread. Each time the node enters its boot loader, this function receives and
  /// installs new firmware, and then lets the node boot.
  void live();
  // The next three functions are steps of an update. They return false when the step has failed, or when the
  // loader is to end. After a failure live() begins anew with greet().
  /// Greets the master once, and waits up to a second for its answer. After the answer both agree to begin.
  [[nodiscard]] bool greet();
  /// Receives the firmware as Protocol::lines tells, and installs it.
  [[nodiscard]] bool take_lines();
  /// Receives the firmware as Protocol::blocks tells, and installs it.
  [[nodiscard]] bool take_blocks();
  /// Keeps the firmware for firmware(), unless the hook of on_firmware() refuses it. Returns false when the
  /// hook has refused.
  [[nodiscard]] bool install(const Records& records);

  /// Sends one frame of up to 8 bytes to the master.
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
