#pragma once

#include <cstdint>
#include <memory>
#include <span>

class TWFsocket;

/// The connection to a PLC, as the PLC's Modbus device needs it. The driver of a "modbus:" address derives
/// from this class and from TWFdrv. The thread that connects and disconnects the buses calls the functions.
class MODBUS_LINK {
 public:
  virtual ~MODBUS_LINK() = default;

  /// Returns the socket of the connection, which is always the same object. The device shares the socket,
  /// because it still sends the last outputs when the driver is gone. So the driver must not close the socket
  /// in its destructor.
  [[nodiscard]] virtual std::shared_ptr<TWFsocket> Socket() = 0;
  /// Returns the log channel of the connection. To be called once Connect has succeeded.
  [[nodiscard]] virtual int SocketChannel() const = 0;

  /// Connects to the PLC. Returns false when that has failed. A bus error is then pending, unless
  /// ACC_BUS::stopRequest is set.
  [[nodiscard]] virtual bool Connect() = 0;
  /// Closes the socket.
  virtual void Disconnect() = 0;

  /// Reads holding registers of the PLC, from the register `start` on, until `destination` is full. Each
  /// register gives two bytes, the high byte first. Returns the number of bytes, or a number of 0 or less
  /// when that failed. The function reads the answer from the socket itself. So it is called only while the
  /// driver initialises the device, before other requests use the socket.
  [[nodiscard]] virtual int SendCmd(int start, std::span<std::uint8_t> destination) = 0;
};
