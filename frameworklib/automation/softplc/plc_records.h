#pragma once

// The records that lie in the memory which the program shares with the soft PLC. Each byte has its fixed
// place there. The lowest byte of a number comes first.

#include <array>
#include <cstddef>
#include <cstdint>

/// The values of `MachieStatus`: how far the PLC and its field bus have got.
enum PLC_STATUS : std::uint16_t {
  plcNotReady = 0,
  // The PLC initialises its field bus while the status is 1 or 2. The program treats both alike.
  plcFieldbusStarting = 1,
  plcFieldbusWaiting = 2,
  plcRestartRequired = 3,  ///< the buses have to be connected again
  // The field bus runs while the status is one of the following.
  plcFirstRunning = 4,
  plcLastRunning = 5,
};

/// What the PLC tells the program about itself.
struct stShmInfoVxRead {
  static constexpr std::uint16_t knownVersion = 7;  ///< the version of the records that this program knows

  /// The version of these records. The program sets it to 0, and a PLC that lives writes it again.
  std::uint16_t ShmVers = 0;
  std::array<std::uint16_t, 3> Version{};  ///< the version of the PLC's own program
  std::uint16_t MachieStatus = plcNotReady;
  std::uint16_t MachineError = 0;          ///< only logged
  std::array<std::uint8_t, 364> ownUse{};  ///< the PLC's own data, such as the state of each module
  std::uint8_t toggle = 0;                 ///< changes again and again while the PLC lives
  std::array<std::uint8_t, 7> spare{};
};
static_assert(sizeof(stShmInfoVxRead) == 384 && offsetof(stShmInfoVxRead, toggle) == 376);

/// What the program tells the PLC about the modules and about itself.
struct stShmInfo {
  static constexpr std::size_t maxModules = 30;
  static constexpr std::uint8_t hybridVariant = 17;  ///< the `variant` of a run with the option "-ibrida"

  /// What the PLC has to know of one device.
  struct Module {
    std::uint8_t isUsed = 0;
    std::uint8_t node = 0;  ///< the last number in the device's address, such as 7 in "shm:1->7"
    /// Where the device's data begin in the areas of commands, status and configuration, in bytes.
    std::uint16_t txOffset = 0, rxOffset = 0, configOffset = 0;
  };

  std::uint16_t moduleCount = 0;
  std::array<Module, maxModules> modules{};
  std::uint8_t variant = 0;
  std::array<std::uint8_t, 2> spare1{};
  std::uint8_t toggle = 0;      ///< changes again and again while the program lives
  std::uint8_t simulation = 0;  ///< 1 in a run with the option "-plc_simulation"
  std::array<std::uint8_t, 17> spare2{};
  std::uint16_t vaveMode = 0;  ///< the number in the option "-VAVE=", 0 to 2
  std::array<std::uint8_t, 2> spare3{};
};
static_assert(sizeof(stShmInfo) == 268 && offsetof(stShmInfo, variant) == 242 &&
              offsetof(stShmInfo, toggle) == 245 && offsetof(stShmInfo, vaveMode) == 264);

/// One entry of the ring in shared memory through which the PLC writes texts into the program's log.
struct PLC_LOGENTRY {
  static constexpr std::size_t count = 100;

  std::uint32_t isNew = 0;  ///< set by the PLC once the text is complete, and cleared by the program
  std::uint32_t spare = 0;
  std::array<char, 200> text{};  ///< ends with a zero byte, unless the text fills all 200 bytes
};
static_assert(sizeof(PLC_LOGENTRY) == 208);
