#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/upward.h"
#include "fuzz/fuzz_target.h"
#include "fuzz/peer.h"
#include "platform/clock.h"
#include "platform/settings.h"
#include "support/test_app.h"

/// A field device, at every address of the machine's network. It answers when the program logs that it has
/// connected.
class FieldDevice {
 public:
  /// `port`: the one that the program looks for.
  explicit FieldDevice(int port) : port_("port." + std::to_string(port), std::to_string(peer_.Port())) {
    All().push_back(this);
    Upward.notifyEventStream = [](int) {
      for (FieldDevice* device : All()) device->Answer();
    };
  }
  ~FieldDevice() { std::erase(All(), this); }

  /// The program's next connection finds these bytes there, and each further one none.
  void Prepare(std::string_view bytes) {
    Answer();  // what an earlier input has left
    bytes_ = bytes;
  }

 private:
  static std::vector<FieldDevice*>& All() {
    static std::vector<FieldDevice*> all;
    return all;
  }
  void Answer() {
    while (peer_.Tell(bytes_, 0)) bytes_.clear();
  }

  Peer peer_;
  std::string bytes_;
  const plat::SettingOverride network_{"network.2.1", "127.0"};
  const plat::SettingOverride port_;
};

/// For the readers of a bus, whose pauses take no time here. All that the bus does runs on one thread, since
/// to change threads costs more than to read an input.
class BusTarget : public FuzzTarget {
 protected:
  BusTarget() {
    clock_.on_wait([this] { clock_.advance_ms(250); });
  }

  /// Runs cycles on what has arrived, and disconnects the bus.
  static void EndBus() {
    for (int cycle = 0; cycle < 3; ++cycle) TheBus.ReceivePDOs();
    TheBus.Disconnect();
  }

  TestApp app;

 private:
  plat::TestClock clock_;
};

/// Defines RunThread, which does on our thread what an object keeps one of its own for:
///
///     void RunThread(Owner&);
///     template struct ThreadOf<Owner, &Owner::Body>;  // this alone may name a private member
template <class Owner, void (Owner::*body)()>
struct ThreadOf {
  friend void RunThread(Owner& owner) { (owner.*body)(); }
};
