#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "frameworklib/automation/bus/device.h"
#include "frameworklib/core/errors.h"
#include "platform/mutex.h"
#include "platform/shared.h"
#include "platform/wait.h"

/// In a request: leave the value that the axis already has.
inline constexpr std::int32_t keepValue = std::numeric_limits<std::int32_t>::min();

/// One axis of a driver. The words are shared: machine control binds its variables to them and any thread may
/// look at them.
struct TWFaxis {
  template <class T>
  using Word = plat::Shared<T>;

  std::string name;  ///< as errors call it
  /// Set while no request is under way; the driver makes it, or shares the machine's. Null: never waited for.
  std::shared_ptr<plat::Event> doneEvent;

  // Commands, bound outputs.
  Word<std::uint8_t> power = 0, halt = 0, unlockBrake = 0, externalStop = 0;
  // Status, bound inputs.
  Word<std::uint8_t> refDone = 0, ready = 0, emergency = 0, fault = 0;
  Word<std::uint8_t> homeInput = 0, negLimit = 0, posLimit = 0, haltInput = 0;
  Word<std::uint8_t> ended = 0, acknowledged = 0;  ///< as the drive itself says of its motion
  Word<std::int32_t> position = 0, speed = 0;
  Word<std::int32_t> errorCode = 0, errorWord = 0;

  // What was requested last.
  Word<std::uint8_t> jogDirection = 0, torqueDirection = 0, moveMode = 0;
  Word<std::int32_t> jogSpeed = 0, jogAcc = 0, jogDec = 0;
  Word<std::int32_t> torqueValue = 0, torqueRamp = 0, torqueSetPoint = 0;
  Word<std::int32_t> homeValue1 = 0, homeValue2 = 0, homeAcc = 0, homeDec = 0;
  Word<std::int32_t> moveTarget = 0, moveSpeed = 0, moveAcc = 0, moveDec = 0, moveExtra = 0;
  enum Stop : std::uint8_t { noStop = 0, stop = 1, stopWithDec = 2 };
  Word<std::uint8_t> stopRequest = 0, resetRequest = 0;
  Word<std::int32_t> stopDec = 0;

  // Settings of the machine's configuration.
  Word<std::int32_t> encoderRefresh = 0;  ///< ms
  Word<std::int32_t> minPosition = 0, maxPosition = 0, minJogSpeed = 0, maxJogSpeed = 0;
  Word<std::int32_t> currentLimit = 0;  ///< 0: the motor's own
  Word<std::int32_t> timeout = 0;       ///< ms
};

enum class TWFmotion : std::uint8_t { home = 0, jog = 1, move = 2, torque = 3 };

/// What a device's initialisation answers.
enum TWFinitResult {
  initReady = 0,
  initRestartBus = 1,
  initNoConfiguration = 2,
  initDeviceConfigurationInvalid = 3,
  initFirmwareInvalid = 4,
  initConfigurationDataInvalid = 5,
  initUpgradeFailed = 6,
  initFailed = 7,
  initDeviceMismatch = 8,
  initRestartProgram = 9,
};

/// A row of a driver's named I/O: a title, the beginning of a process-data object, or a field of some bits.
struct TWFio {
  static constexpr int end = 0, title = 100, rxPdo = 100, txPdo = 110;  ///< rxPdo + n, txPdo + n
  int code = end;    ///< 1 to 99: bits of the field, below 0: the same with a sign
  std::string name;  ///< empty: bits without a name
};

/// Names objects of a device: for error messages and for dumps.
struct TWFsdoName {
  int index = 0, subIndex = 0;
  const char* description = "";
};

using TWFvalue = std::variant<std::int64_t, double, std::string>;
using TWFvalues = std::vector<TWFvalue>;

/// The base of every device driver: one bus device, up to six axes, the bindings between the device's data
/// and the machine's variables, and the requests that machine control makes.
///
/// ReadProcessData, Process and WriteProcessData run on the automation cycle and must not wait. Requests and
/// questions may come from any thread. Bindings are made before the cycle starts. Drivers are shared: whoever
/// holds one may go on asking it after the machine was restarted.
class TWFdrv : public TWFerrorUnit {
 public:
  static constexpr int maxAxes = 6;

  TWFdrv(std::string_view name, int unitId);
  ~TWFdrv() override;

  // What a driver does of its own, called by the automation.
  /// Once, when its bus has connected.
  virtual int InitDevice() { return initReady; }
  virtual void ReadProcessData() {}
  virtual void Process() {}
  virtual void WriteProcessData() {}
  virtual void Unload() {}

  // By names that each driver defines. A value of a wrong type is refused.
  virtual bool SetConfig(std::string_view /*name*/, const TWFvalues& /*values*/) { return false; }
  /// "ErrorMessage" and "WarningMessage" are answered by every driver that can have one.
  virtual bool GetInfo(std::string_view /*name*/, int /*axis*/, TWFvalues& /*answer*/) { return false; }
  // Exchanges with the device that wait for it.
  virtual bool ReadStatus() { return true; }
  virtual bool WriteCommands() { return true; }
  virtual bool UpdateOutputs() { return true; }
  virtual bool ResetFault() { return false; }

  // Bindings to the machine's variables.
  virtual void BindPosition(int axis, plat::Shared<std::int32_t>& variable);
  virtual void BindAxisOutput(int axis, std::string_view name, plat::Shared<std::uint8_t>& variable);
  virtual void BindAxisInput(int axis, std::string_view name, plat::Shared<std::uint8_t>& variable);
  virtual void BindDigitalIn(int /*module*/, int /*channel*/, plat::Shared<std::uint8_t>& /*variable*/) {}
  virtual void BindDigitalOut(int /*module*/, int /*channel*/, plat::Shared<std::uint8_t>& /*variable*/) {}
  virtual void BindAnalogIn(int /*module*/, int /*channel*/, plat::Shared<std::int16_t>& /*variable*/) {}
  virtual void BindAnalogOut(int /*module*/, int /*channel*/, plat::Shared<std::int16_t>& /*variable*/) {}
  // The same, and the channel is shown under another name from now on (empty: its own).
  void BindDigitalInNamed(int module, int channel, plat::Shared<std::uint8_t>& variable,
                          std::string_view name);
  void BindDigitalOutNamed(int module, int channel, plat::Shared<std::uint8_t>& variable,
                           std::string_view name);
  void BindAnalogInNamed(int module, int channel, plat::Shared<std::int16_t>& variable,
                         std::string_view name);
  void BindAnalogOutNamed(int module, int channel, plat::Shared<std::int16_t>& variable,
                          std::string_view name);
  // Binds channel first + k * step to variables[k], for k from 0 to count - 1.
  void BindDigitalInRange(int count, int first, int step, plat::Shared<std::uint8_t>* variables,
                          int module = 0);
  void BindDigitalOutRange(int count, int first, int step, plat::Shared<std::uint8_t>* variables,
                           int module = 0);
  void BindAnalogInRange(int count, int first, int step, plat::Shared<std::int16_t>* variables,
                         int module = 0);
  void BindAnalogOutRange(int count, int first, int step, plat::Shared<std::int16_t>* variables,
                          int module = 0);

  // Requests.
  virtual void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec);
  virtual bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                    std::int32_t dec, std::int32_t extra);
  virtual void Home(int axis, std::int32_t value1, std::int32_t value2);
  virtual void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp);
  virtual void RequestAxisReset(int axis);
  virtual void Stop(int axis);
  virtual void StopWith(int axis, std::int32_t dec);

  // Questions.
  /// -1 fault, 0 idle, 2 homing, 3 jogging, 4 moving, 5 under torque.
  [[nodiscard]] virtual int GetAxisState(int axis) const;
  [[nodiscard]] virtual bool IsRequested(int axis, TWFmotion motion) const;
  [[nodiscard]] virtual bool IsBusy(int axis) const;

  // For the driver's state machines. A machine notes the ticket with which it begins, looks at its request in
  // every cycle, takes over a newer ticket together with the values that came with it, and finishes with the
  // ticket that it has. So a request that comes at the last moment is neither lost nor taken for done.
  using Ticket = std::uint32_t;
  struct Request {
    TWFmotion motion = TWFmotion::home;
    Ticket ticket = 0;  ///< 0: there is none
    bool on = false;    ///< false: withdrawn; the machine has to end the motion
  };
  /// For an idle axis: the request to begin with, homing before a move before torque before jogging. Those
  /// that were withdrawn before they began are finished. A driver that cannot do the motion finishes it at
  /// once.
  [[nodiscard]] std::optional<Request> NextRequest(int axis);
  [[nodiscard]] Request CurrentRequest(int axis, TWFmotion motion) const;
  /// Lets those go on who wait for this request although it stays: a jog has started, or taken new values
  /// over. Does nothing when it was withdrawn meanwhile or another request waits as well.
  void Signal(int axis, Ticket ticket);
  /// Ends the request of that ticket; does nothing when a newer one has taken its place. The axis is done
  /// when no request is left.
  void Finish(int axis, Ticket ticket);
  virtual bool SetAxisError(int axis, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  virtual bool SetError(int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  void RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text);

  // Named I/O, shown by the monitors.
  void SetIoTable(std::vector<TWFio> rows);
  void AddIoTable(const std::vector<TWFio>& rows);
  void RenameIo(std::string_view name, std::string_view displayName);
  [[nodiscard]] std::vector<TWFio> IoTable() const;
  enum class IoDirection { any = 0, transmitted = 1, received = 2 };
  /// Where a named field lies on its bus, as one number; 0 when there is none.
  [[nodiscard]] std::uint32_t GetIoAddress(std::string_view name, IoDirection direction) const;
  void SetIoOption(std::string_view name, std::uint32_t value);

  // Objects of the device.
  void AddSdoTable(const TWFsdoName* rows, std::size_t count, std::string_view name);
  bool WriteSdo(int index, int subIndex, int length, std::uint32_t value, std::string_view pattern = {});
  bool WriteSdoBuffer(int index, int subIndex, std::span<const std::uint8_t> data,
                      std::string_view pattern = {});
  /// Writes a dictionary file into the device; `compare`: only what differs. Returns a TWFinitResult.
  int DownloadDictionary(const std::string& path, bool compare, bool* changed);
  void DumpDictionaries();

  // For the automation manager. Whoever waits for an axis of a driver that leaves the cycle is let go; later
  // requests to it are done at once and move nothing.
  void EnterCycle();
  void LeaveCycle();
  [[nodiscard]] bool IsInCycle() const { return stage_ == Stage::cycled; }

  // The cycle's copies between the device and the bound variables.
  void CopyInputs();
  void CopyAxisOutputs();
  void CopyOutputs();

  struct Status {
    int code = -1;  ///< -3 error, -2 warning, -1 offline, 0 not ready, 1 ready
    std::string text;
  };
  /// Of a driver that may be missing.
  [[nodiscard]] static Status GetStatusText(TWFdrv* driver, int axis);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] int ErrorUnitId() const override { return unitId_; }
  [[nodiscard]] std::string ErrorUnitName() const override { return name_; }
  [[nodiscard]] std::string ErrorAxisName(int axis) const override;

  /// Made by the driver's constructor through ACC_BUS::CreateDevice; null for a unit without one.
  ACC_DEVptr device;
  plat::Guarded<std::string> version;  ///< of the device's firmware, at most 128 characters
  plat::Shared<int> logChannel = 0;
  plat::Shared<int> debugLevel = 2;  ///< 0 quiet to 7
  std::array<TWFaxis, maxAxes> axes;

 protected:
  // For the drivers' own bindings, which the cycle copies: a bit (0 to 7) of a byte, or two bytes, of the
  // device's data.
  void AddInputBit(plat::Shared<std::uint8_t>& variable, const std::uint8_t* data, int bit);
  void AddOutputBit(std::uint8_t* data, int bit, const plat::Shared<std::uint8_t>& variable);
  void AddInputWord(plat::Shared<std::int16_t>& variable, const std::uint8_t* data);
  void AddOutputWord(std::uint8_t* data, const plat::Shared<std::int16_t>& variable);

 private:
  template <class T>
  struct Copy {
    plat::Shared<T>* to = nullptr;
    const plat::Shared<T>* from = nullptr;
  };
  struct InputBit {
    plat::Shared<std::uint8_t>* variable = nullptr;
    const std::uint8_t* data = nullptr;
    int bit = 0;
  };
  struct OutputBit {
    std::uint8_t* data = nullptr;
    int bit = 0;
    const plat::Shared<std::uint8_t>* variable = nullptr;
  };
  struct InputWord {
    plat::Shared<std::int16_t>* variable = nullptr;
    const std::uint8_t* data = nullptr;
  };
  struct OutputWord {
    std::uint8_t* data = nullptr;
    const plat::Shared<std::int16_t>* variable = nullptr;
  };

  /// The requests to one axis. The lock is held for a few stores only: the cycle takes it too.
  struct Requests {
    mutable plat::Mutex mutex;
    Ticket lastTicket = 0;
    std::array<Request, 4> motions{
        {{TWFmotion::home}, {TWFmotion::jog}, {TWFmotion::move}, {TWFmotion::torque}}};

    [[nodiscard]] Request& Of(TWFmotion motion) { return motions[static_cast<std::size_t>(motion)]; }
    [[nodiscard]] bool IsUnderWay() const;
    [[nodiscard]] Ticket NewTicket();
  };
  /// Stores a request's values, resets the event, sets the request and gives it a ticket, in one step. With
  /// `on` false it withdraws the one under way; without one the axis is done at once.
  template <class F>
  void Ask(int axis, TWFmotion motion, bool on, F&& storeValues);
  void EndRequest(int axis, Request& request);
  /// Sets or resets the axis's event. These two want the lock of the axis's requests.
  void SetDone(int axis, bool done);

  /// Where a named field lies.
  struct IoPlace {
    bool transmitted = false;
    int pdo = 0, offset = 0, code = 0;  ///< index from 0; bits
  };
  [[nodiscard]] std::optional<IoPlace> FindIo(std::string_view name, IoDirection direction) const;

  const std::string name_;
  const int unitId_;
  std::array<Requests, maxAxes> requests_;
  enum class Stage : std::uint8_t { before, cycled, over };
  plat::Shared<Stage> stage_ = Stage::before;

  // Built before the cycle starts, then only read.
  std::vector<Copy<std::int32_t>> positions_;
  std::vector<Copy<std::uint8_t>> axisInputs_, axisOutputs_;
  std::vector<InputBit> digitalInputs_;
  std::vector<OutputBit> digitalOutputs_;
  std::vector<InputWord> analogInputs_;
  std::vector<OutputWord> analogOutputs_;

  plat::Guarded<std::vector<TWFio>> ioTable_;
  struct SdoTable {
    std::span<const TWFsdoName> rows;
    std::string name;
  };
  std::vector<SdoTable> sdoTables_;
};

using TWFdrvPtr = std::shared_ptr<TWFdrv>;
