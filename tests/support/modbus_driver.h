/*
 * Links a Modbus device on the bus with a TCP socket. The constructor creates the device and
 * attaches three input and three output images, InitDevice lays out their registers and periods,
 * and the link's methods connect, close and read registers on request.
 */
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/automation/modbus/modbus_link.h"
#include "frameworklib/core/socket.h"

/// The least that a driver of a Modbus PLC does: registers 0 to 11 are its inputs, 100 to 111 its outputs,
/// and it reads registers 12 and 13 once.
class ModbusDriver : public TWFdrv, public MODBUS_LINK {
 public:
  explicit ModbusDriver(int node) : TWFdrv("Dryer", 0) {
    device = TheBus.CreateDevice(Name(), "modbus:" + std::to_string(node), *this);
    for (ACC_IMAGE& image : inputs) device->AddRxPDO(&image, 0, ACC_RXPDO::latestValue);
    for (ACC_IMAGE& image : outputs) device->AddTxPDO(&image);
  }

  int InitDevice() override {
    using Row = ACC_DEV::PdoCommunication;
    // The upper half of the second mapping word is the first register, the lower half the 4
    // registers of an object. For i = 1 the object is number 2, with inputs from register 4 and
    // outputs from 0x64 + 4 = 104.
    for (std::uint32_t i = 0; i < periodsMs.size(); ++i) {
      const int number = static_cast<int>(i) + 1;
      const Row communication[] = {{Row::nodeTransmits, number, 0x180, 255, 0, periodsMs[i]}};
      const ACC_DEV::PdoMapping mapping[] = {
          {Row::nodeTransmits, number, {0xE100'FF03 + (i << 24), 0x0000'0004 + (4 * i << 16)}},
          {Row::nodeReceives, number, {0xF100'FF10 + (i << 24), 0x0064'0004 + (4 * i << 16)}},
      };
      device->ConfigurePDOs(communication, mapping);
    }
    // A busy computer must not pass for a lost PLC. The period of an unused object counts for the time-out.
    device->WriteSdoValue(0x1807, 5, 4, 60'000);
    device->ReadSdo(12, 0, diagnostics);
    return initResult;
  }

  std::shared_ptr<TWFsocket> Socket() override { return socket; }
  int SocketChannel() const override { return 0; }
  bool Connect() override {
    if (socket->Connect("PLC", "2.1.1." + std::to_string(device->node), 502, 1, false))
      return socket->SetNoDelay(true);
    TheBus.SetError(ACC_BUS::kindModbus, accModbusConnectFailed, device->node, socket->LastError());
    return false;
  }
  void Disconnect() override { socket->Close(); }
  // Reads holding registers, function 3, two bytes each: start 12 with 4 bytes asks for 2
  // registers from 12. Only low bytes are filled in, so start and count must stay below 256. Gives
  // -1 if the request cannot be written and 0 if no fitting answer comes.
  int SendCmd(int start, std::span<std::uint8_t> destination) override {
    const auto low = [](std::size_t number) { return static_cast<std::uint8_t>(number); };
    const std::uint8_t request[] = {0xD0, 0xD0, 0, 0,          0, 6,
                                    255,  3,    0, low(start), 0, low(destination.size() / 2)};
    std::array<std::uint8_t, 9> head{};
    if (!socket->Write(std::as_bytes(std::span(request)))) return -1;
    // Seven bytes of header precede the function code; an exception answers with 0x83 in place of
    // 3. The data stay in the socket for the next Read.
    if (socket->Read(std::as_writable_bytes(std::span(head)), true) <= 0 || head[7] != 3) return 0;
    return socket->Read(std::as_writable_bytes(destination), true);
  }

  // InitDevice reads these two, so a test must change them before it runs.
  std::array<int, 3> periodsMs = {500, 700, 800};
  int initResult = initReady;

  const std::shared_ptr<TWFsocket> socket = std::make_shared<TWFsocket>();
  std::array<ACC_IMAGE, 3> inputs, outputs;
  std::array<std::uint8_t, 4> diagnostics{};
};
