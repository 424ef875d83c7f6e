#pragma once

#include <array>
#include <memory>
#include <string>

#include "drivers/field_driver.h"
#include "frameworklib/automation/modbus/modbus_link.h"

/// The driver of the PLC (an M221) of a dryer or an external roll. The driver also is the Modbus/TCP
/// connection to that PLC. A PLC with the address "modbus:52" has the IP address 2.1.1.52, or 2.1.3.52 with
/// the option "NetAddress:3". An error of the driver does not belong to any unit of the machine
/// (errorNoUnit).
///
/// The PLC has several modules, whose channels are bound by the numbers of module and channel:
///
///     digital in    module 0 (9 channels), module 1 (16)
///     digital out   module 0 (8; the last tells the PLC that the program lives), module 2 (16)
///     analog in     module 0 (2), modules 3 and 4 (4 each)
///     analog out    module 0 (2), modules 5 and 6 (4 each)
///
/// GetInfo answers "IO_Alarms" with 18 digits. When the PLC is connected, the driver reads each digit from
/// one of the registers in which the PLC tells the state of its analog channels. The program only logs the
/// digits, and does not evaluate them. The answer is empty when the PLC could not be asked.
class SchneiderPLC : public FieldDriver, public MODBUS_LINK {
 public:
  /// Makes the driver. For other drivers `id` is the unit that their errors belong to. Here `id` is not used,
  /// because the errors of this driver belong to no unit.
  static std::shared_ptr<SchneiderPLC> Create(std::string_view name, int id, std::string_view address,
                                              std::string_view options = {});
  /// The PLC has the IP address 2.1.1.x, where x is the number in `address`. `options` may hold "NetAddress:"
  /// and a number, which then becomes the third number of the IP address.
  SchneiderPLC(std::string_view name, std::string_view address, std::string_view options);

  bool SetConfig(std::string_view name, TWFvalues values) override { return IgnoreKey(name, values); }
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Tells the bus which registers to exchange in the cycle. Also reads the state of the analog channels, for
  /// the answer to "IO_Alarms".
  int InitDevice() override;
  /// Switches all outputs off.
  void Unload() override;

  // The connection, which the bus uses (see MODBUS_LINK).
  [[nodiscard]] std::shared_ptr<TWFsocket> Socket() override { return socket_; }
  [[nodiscard]] int SocketChannel() const override { return socketChannel_; }
  /// Connects to the PLC. Called when the buses connect. Returns false when that has failed for 10 s, or when
  /// the buses are being stopped.
  [[nodiscard]] bool Connect() override;
  void Disconnect() override;
  /// Reads registers of the PLC, from the register `start` on, until `destination` is full. Returns the
  /// number of bytes that were read, or a number of 0 or less when that failed. Only the registers 0 to 255
  /// can be read. The bus calls this function when InitDevice reads registers with ReadSdo.
  [[nodiscard]] int SendCmd(int start, std::span<std::uint8_t> destination) override;

 private:
  /// Offers the channels of all modules for bindings.
  void OfferModules();
  /// Connects the socket and returns true. Returns false when the buses are being stopped. Also returns false
  /// when all attempts in 10 s have failed, which becomes a bus error.
  [[nodiscard]] bool Dial();
  /// Asks the PLC for the state of its analog channels, and returns it as 18 digits. What a digit means is up
  /// to the PLC: the program only logs the digits, and keeps them as the answer to "IO_Alarms". Returns an
  /// empty text when the PLC could not be asked.
  [[nodiscard]] std::string ReadAlarms();

  const std::string networkAddress_;
  const std::shared_ptr<TWFsocket> socket_;
  plat::Shared<int> socketChannel_ = 0;  ///< the log channel of the connection
  /// The process data. Each image holds four registers of 16 bits. The inputs are the registers 0 to 11 of
  /// the PLC, and the outputs its registers 100 to 111.
  std::array<ACC_IMAGE, 3> inputs_, outputs_;
  plat::Guarded<std::string> alarms_;  ///< the answer to "IO_Alarms"
};
