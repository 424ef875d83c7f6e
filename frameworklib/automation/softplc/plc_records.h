#pragma once

// The records in the memory that the program shares with the soft PLC, to the byte. Numbers have their lowest
// byte first.

#include <array>
#include <cstddef>
#include <cstdint>

/// The values of `MachieStatus`.
enum PLC_STATUS : std::uint16_t {
  plcNotReady = 0,
  plcFieldbusStarting = 1,
  plcFieldbusWaiting = 2,
  plcRestartRequired = 3,
  plcFirstRunning = 4,
  plcLastRunning = 5,
};

/// What the PLC tells of itself.
struct stShmInfoVxRead {
  static constexpr std::uint16_t knownVersion = 7;

  std::uint16_t ShmVers = 0;  ///< of these records. The program clears it, and a living PLC writes it again.
  std::array<std::uint16_t, 3> Version{};  ///< of the PLC's program
  std::uint16_t MachieStatus = plcNotReady;
  std::uint16_t MachineError = 0;
  std::array<std::uint8_t, 364> ownUse{};  ///< among it the state of each module
  std::uint8_t toggle = 0;                 ///< changes while the PLC lives
  std::array<std::uint8_t, 7> spare{};
};
static_assert(sizeof(stShmInfoVxRead) == 384 && offsetof(stShmInfoVxRead, toggle) == 376);

/// What the program tells the PLC.
struct stShmInfo {
  static constexpr std::size_t maxModules = 30;
  static constexpr std::uint8_t hybridVariant = 17;

  struct Module {
    std::uint8_t isUsed = 0;
    std::uint8_t node = 0;
    /// Where its data begin in the areas of commands, status and configuration.
    std::uint16_t txOffset = 0, rxOffset = 0, configOffset = 0;
  };

  std::uint16_t moduleCount = 0;
  std::array<Module, maxModules> modules{};
  std::uint8_t variant = 0;
  std::array<std::uint8_t, 2> spare1{};
  std::uint8_t toggle = 0;  ///< changes while the program lives
  std::uint8_t simulation = 0;
  std::array<std::uint8_t, 17> spare2{};
  std::uint16_t vaveMode = 0;
  std::array<std::uint8_t, 2> spare3{};
};
static_assert(sizeof(stShmInfo) == 268 && offsetof(stShmInfo, variant) == 242 &&
              offsetof(stShmInfo, toggle) == 245 && offsetof(stShmInfo, vaveMode) == 264);

/// An entry of the ring through which the PLC writes into the program's log.
struct PLC_LOGENTRY {
  static constexpr std::size_t count = 100;

  std::uint32_t isNew = 0;  ///< set by the PLC after the text, cleared by the program
  std::uint32_t spare = 0;
  std::array<char, 200> text{};  ///< may lack its end
};
static_assert(sizeof(PLC_LOGENTRY) == 208);
