#pragma once

#include <array>
#include <memory>
#include <string>

#include "drivers/field_driver.h"
#include "frameworklib/automation/modbus/modbus_link.h"

/// The M221 PLC of a dryer or an external roll, and the Modbus/TCP connection to it. "modbus:52" is reached
/// at 2.1.1.52, or at 2.1.3.52 with the option "NetAddress:3". Its errors name no unit.
///
///     digital in    module 0 (9 channels), module 1 (16)
///     digital out   module 0 (8; the last tells the PLC that the program lives), module 2 (16)
///     analog in     module 0 (2), modules 3 and 4 (4 each)
///     analog out    module 0 (2), modules 5 and 6 (4 each)
///
/// "IO_Alarms" answers with one digit for each analog channel, as they were at the connect; it is empty when
/// they could not be read.
class SchneiderPLC : public FieldDriver, public MODBUS_LINK {
 public:
  /// The id is not used.
  static std::shared_ptr<SchneiderPLC> Create(std::string_view name, int id, std::string_view address,
                                              std::string_view options = {});
  SchneiderPLC(std::string_view name, std::string_view address, std::string_view options);

  bool SetConfig(std::string_view name, TWFvalues values) override { return IgnoreKey(name, values); }
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  int InitDevice() override;
  void Unload() override;

  // For the bus.
  [[nodiscard]] std::shared_ptr<TWFsocket> Socket() override { return socket_; }
  [[nodiscard]] int SocketChannel() const override { return socketChannel_; }
  /// Connects to the PLC. False when it has not answered for 10 s, or the buses are being stopped.
  [[nodiscard]] bool Connect() override;
  void Disconnect() override;
  [[nodiscard]] int SendCmd(int start, std::span<std::uint8_t> destination) override;

 private:
  void OfferModules();
  [[nodiscard]] bool Dial();
  [[nodiscard]] std::string ReadAlarms();

  const std::string networkAddress_;
  const std::shared_ptr<TWFsocket> socket_;
  plat::Shared<int> socketChannel_ = 0;
  std::array<ACC_IMAGE, 3> inputs_, outputs_;  ///< four registers each, from 0 and from 100 on
  plat::Guarded<std::string> alarms_;
};
