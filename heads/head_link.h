#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "heads/waveform.h"
#include "model/words/head_state.h"

/// The trims of a head. These are four voltages inside the head that a service engineer can set one by one.
/// Each is between 20 and 24 V, or 0 when it is not set yet. The program only passes them on to the
/// controllers.
using HeadTrims = std::array<float, 4>;

/// What a controller reports of one of its ports and the head there.
struct HeadStatus {
  HeadPortCode state = HeadPortCode::noController;
  std::int32_t serial = 0;         ///< the head's serial number; 0: there is no head
  std::uint8_t compatibility = 0;  ///< how well the head fits the machine (see HeadCompatibility)
  /// Errors and warnings have a bit for each kind of fault. `encoder` is the position of the carriage, as the
  /// controller counts it.
  std::uint32_t errors = 0, warnings = 0, encoder = 0;
  std::int32_t temperature = 0;  ///< in 1/100 °C
  /// How fast the print data reach the head, in MB/s, and how many errors occurred on the way.
  std::int8_t speed = 0;
  std::int32_t speedErrors = 0;
};

/// What a controller reports of itself and of all its ports.
struct ControllerStatus {
  bool updating = false;                      ///< the controller is installing its own firmware
  bool spitting = false;                      ///< the heads are still spitting
  std::array<std::int32_t, 2> diagnostics{};  ///< two readings, which HeadLink::SetDiagnosticValue chooses
  std::array<HeadStatus, headPortLimit> ports;
};

/// A request to begin or end a spitting. In a spitting the heads fire all nozzles into the capping, which
/// keeps the nozzles wet.
struct Spitting {
  enum Type { start = 2, abort = 4 };

  Type type = start;
  /// How the heads spit. A service engineer sets these values on the page of the ink supply, as "Count",
  /// "Dot" and "PowerCnt". The program only passes them on to the controllers.
  int count = 0, dotSize = 0, powerCount = 0;
};

/// What one controller has to know of a job.
struct ControllerJob {
  /// What the controller has to know of the head at one of its ports.
  struct Port {
    bool prints = false;  ///< the job uses the head's colour, and the head's row is active
    /// The head's parameters "ForwardAlignment" and "ReverseAlignment", which align its print with that of
    /// the other heads in passes forward and in reverse. The program only passes these numbers on, and does
    /// not know their unit.
    int forwardAlignment = 0, reverseAlignment = 0;
  };

  int mode = 0;     ///< the code of the print mode
  int dotSize = 1;  ///< 1 to 3
  /// How far the passes of the two directions are shifted against each other, in a unit that only the
  /// controllers know.
  int bidirectionalAlignment = 0;
  std::array<Port, headPortLimit> ports;
};

/// The size of a swathe in mm. A swathe is what one pass prints. HeadLink::SendSwathe takes the size that
/// each head prints, and HEAD_SendSwathe the size that all active rows of heads print together.
struct SwatheSize {
  double width = 0, height = 0;
};

/// The connection to the head controllers. Each controller has eight ports, with one head at most at each.
/// Each operation waits for the controller's answer, and returns true when it has succeeded. An operation
/// that reads something returns nothing when it has failed. Any thread may call, also several threads at
/// once, but not the automation cycle.
class HeadLink {
 public:
  virtual ~HeadLink() = default;

  /// Connects one controller. `ports` has a bit for each port that has a head.
  virtual bool Connect(int controller, std::uint8_t ports) = 0;
  /// Ends the connection to all controllers.
  virtual void Disconnect() = 0;
  virtual std::optional<ControllerStatus> ReadStatus(int controller) = 0;

  // These operations concern a whole controller. "Command 7" means that the operation has the number 7 in the
  // controllers' own protocol.
  virtual bool ResetEncoder(int controller, std::int32_t value) = 0;        ///< command 7
  virtual std::optional<std::int32_t> QueryState(int controller) = 0;       ///< command 29
  virtual bool SetDiagnosticValue(int controller, std::int32_t value) = 0;  ///< command 41
  virtual bool Spit(int controller, const Spitting& spitting) = 0;          ///< command 46
  virtual bool SetHeadsPower(int controller, bool on) = 0;                  ///< command 47
  virtual bool SetAuxOutput(int controller, int output, int value) = 0;     ///< command 48
  /// Tells the controller whether its heads are idle, which means that they do not print now.
  virtual bool SetIdle(int controller, bool idle) = 0;
  /// Tells the controller which rows of heads print. `ports` has a bit for each port whose head is in such a
  /// row.
  virtual bool SetBanks(int controller, std::uint8_t ports) = 0;

  // These operations concern one head.
  /// Command 27. Sets what is added to the head's own voltage, in V.
  virtual bool SetVoltage(HeadPort head, float offset) = 0;
  virtual bool SetTrims(HeadPort head, const HeadTrims& trims) = 0;  ///< command 39
  /// Sets the temperature that the head's heater is to keep, in 1/100 °C. 0 switches the heater off.
  virtual bool SetTemperature(HeadPort head, std::int32_t setPoint) = 0;
  /// Sends the pulses that drive the head. `colour` is the code of the ink's colour. `pulses` is the
  /// parameter "HeadsLayout.Fire6Pulses": 1 to 4, or 0 for the default.
  virtual bool SetWaveform(HeadPort head, const Waveform& waveform, int colour, int pulses) = 0;

  // These operations print a job. Swathes are printed in the order in which they were sent.
  virtual bool StartJob(int controller, const ControllerJob& job) = 0;
  virtual bool SendSwathe(int controller, SwatheSize size) = 0;
  /// Tells the controller that the pass for its oldest waiting swathe is over. Returns the ink that each port
  /// used for that swathe, in ml.
  virtual std::optional<std::array<double, headPortLimit>> EndPass(int controller) = 0;
  virtual bool StopPrinting(int controller) = 0;
};
