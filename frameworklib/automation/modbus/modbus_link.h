#pragma once

#include <cstdint>
#include <memory>
#include <span>

class TWFsocket;

/// The connection to a PLC, as its Modbus device needs it. The driver of a "modbus:" address derives from
/// this beside TWFdrv. Called by the thread that connects and disconnects the buses.
class MODBUS_LINK {
 public:
  virtual ~MODBUS_LINK() = default;

  /// Always the same socket. The device shares it: the last outputs leave after the driver is gone, so a
  /// driver's destructor only lets go of it.
  [[nodiscard]] virtual std::shared_ptr<TWFsocket> Socket() = 0;
  /// The log channel of the connection, once there is one.
  [[nodiscard]] virtual int SocketChannel() const = 0;

  /// False when that failed, with a pending bus error unless ACC_BUS::stopRequest is set.
  [[nodiscard]] virtual bool Connect() = 0;
  /// Closes the socket.
  virtual void Disconnect() = 0;

  /// Reads the holding registers from `start` on that fill `destination`, each with its high byte first.
  /// Returns the number of bytes; 0 or less when that failed. Called only while nobody else uses the socket,
  /// which is during the driver's InitDevice.
  [[nodiscard]] virtual int SendCmd(int start, std::span<std::uint8_t> destination) = 0;
};
