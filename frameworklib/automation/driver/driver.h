#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/device.h"
#include "frameworklib/automation/driver/axis.h"
#include "frameworklib/automation/driver/axis_requests.h"
#include "frameworklib/automation/driver/axis_waits.h"
#include "frameworklib/automation/driver/driver_errors.h"
#include "frameworklib/automation/driver/values.h"
#include "frameworklib/core/errors.h"
#include "platform/shared.h"
#include "platform/wait.h"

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

/// The questions that every driver answers with a text, if it can have one; an empty text is none. Their one
/// argument is the axis.
inline constexpr std::string_view infoErrorMessage = "ErrorMessage", infoWarningMessage = "WarningMessage";

/// The base of every device driver: one bus device, up to six axes, the bindings between the device's data
/// and the machine's variables, and the requests that machine control makes.
///
/// ReadProcessData, Process and WriteProcessData run on the automation cycle: they allocate nothing and wait
/// for nobody. The one exception is an object that has to be transferred there, as when a motion begins, a
/// limit has changed or a fault is read. That makes the cycle longer, so it is done on a change and never in
/// every cycle. Requests and questions may come from any thread. Bindings are made before the cycle starts.
/// Drivers are shared: whoever holds one may go on asking it after the machine was restarted.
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
  virtual bool SetConfig(std::string_view /*name*/, TWFvalues /*values*/) { return false; }
  virtual bool GetInfo(std::string_view /*name*/, TWFvalues /*arguments*/, TWFanswer& /*answer*/) {
    return false;
  }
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

  // Requests; axis_waits.h has them with a wait. Each clears the axis's error. A request withdraws a jog or
  // torque of lower rank (see TWFmotion), as if that had been released.
  virtual void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec);
  /// `mode` is a TWFmoveMode. False: refused.
  virtual bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                    std::int32_t dec, std::int32_t extra);
  virtual void Home(int axis, std::int32_t value1, std::int32_t value2);
  virtual void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp);
  virtual void RequestAxisReset(int axis);
  // These withdraw a jog. What they do to other motions is the driver's.
  virtual void Stop(int axis);
  virtual void StopWith(int axis, std::int32_t dec);

  // Questions. All build on IsRequested, which a driver made of others overrides.
  [[nodiscard]] virtual bool IsRequested(int axis, TWFmotion motion) const;
  [[nodiscard]] virtual TWFaxisState GetAxisState(int axis) const;
  /// One of the four motions is requested.
  [[nodiscard]] virtual bool IsBusy(int axis) const;
  [[nodiscard]] virtual bool IsJogging(int axis) const { return IsRequested(axis, TWFmotion::jog); }
  [[nodiscard]] virtual bool IsMoving(int axis) const { return IsRequested(axis, TWFmotion::move); }
  [[nodiscard]] virtual bool IsTorqueActive(int axis) const { return IsRequested(axis, TWFmotion::torque); }

  // The same for axis 0. A driver that overrides one of them keeps this form in sight with `using`.
  void Jog(bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec) {
    Jog(0, on, direction, speed, acc, dec);
  }
  bool Move(int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) {
    return Move(0, mode, target, speed, acc, dec, extra);
  }
  void Torque(bool on, int direction, std::int32_t torque, std::int32_t ramp) {
    Torque(0, on, direction, torque, ramp);
  }
  void StopWith(std::int32_t dec) { StopWith(0, dec); }
  [[nodiscard]] TWFaxisState GetAxisState() const { return GetAxisState(0); }
  [[nodiscard]] bool IsBusy() const { return IsBusy(0); }
  [[nodiscard]] bool IsJogging() const { return IsJogging(0); }
  [[nodiscard]] bool IsMoving() const { return IsMoving(0); }
  [[nodiscard]] bool IsTorqueActive() const { return IsTorqueActive(0); }

  /// For who cannot wait: none while a wait for the axis would go on, else its error code or 0.
  [[nodiscard]] std::optional<int> Outcome(int axis) const;
  /// Set while the axis is done, to be waited for beside other events; only the requests set and reset it.
  /// Null for an axis that the driver does not use.
  [[nodiscard]] std::shared_ptr<plat::Event> DoneEvent(int axis) const;
  /// Puts a manual-reset event of the machine in its place, before the cycle starts.
  void SetDoneEvent(int axis, std::shared_ptr<plat::Event> event);

  // For the driver's constructor.
  /// Of each axis that the driver serves. A wait for a request to any other fails.
  void UseAxis(int axis, std::string_view name = {});
  /// The axis stands for one of another driver, whose requests, waits, event and stored error it shares.
  void ForwardAxis(int axis, const TWFdrvPtr& driver, int itsAxis);

  // For the driver's state machines. Every request has a ticket. A machine begins with one, keeps the axis
  // until it is idle again, and finishes with the ticket whose values it has carried out. A newer one that it
  // has not taken over is the next request, so none that comes at the last moment is lost or taken for done.
  //
  //   case State::idle:
  //     if (const auto next = NextRequest(0)) Begin(request_ = *next);
  //     break;
  //   case State::moving:
  //     if (TakeOver(0, request_)) SendTarget(request_.target);
  //     else if (timer_.Tick(axes[0].timeout)) { SetAxisError(0, errorMoveTimeout); Go(State::end); }
  //     else if (HasArrived()) Go(State::end);
  //     break;
  //   case State::jogging:
  //     TakeOver(0, request_);
  //     SendSpeed(request_.on ? axes[0].jogSpeed.load() : 0);
  //     if (request_.on) Signal(0, request_.ticket);
  //     else if (Stands()) Go(State::end);
  //     break;
  //   case State::end:
  //     Finish(0, request_.ticket, axes[0].fault ? errorDriverFault : 0);
  //     Go(State::idle);
  using Ticket = TWFticket;
  using Request = TWFrequest;
  /// For an idle axis only: the request of the highest rank. Those that were withdrawn before they began are
  /// finished. A driver that cannot do the motion finishes it at once.
  [[nodiscard]] std::optional<Request> NextRequest(int axis);
  [[nodiscard]] Request CurrentRequest(int axis, TWFmotion motion) const;
  /// Makes `request` the current one of its kind; true when that has a newer ticket. Only for a state that
  /// goes on to act on the new values.
  bool TakeOver(int axis, Request& request) const;
  /// Lets those go on who wait for this request although it stays: a jog has started or taken new values
  /// over, a move is nearly there. Does nothing when it was withdrawn meanwhile.
  void Signal(int axis, Ticket ticket);
  /// Ends the request, and a newer one that only withdraws it. Its result is the error that was stored
  /// while it was under way, else `code`, which is then stored and not raised.
  void Finish(int axis, Ticket ticket, int code = 0);

  // A request of the driver's own kind, for whatever else keeps the callers of an axis waiting: setting an
  // encoder, or the joint motion of other drivers' axes. It is served like the others. Any thread.
  /// `Finish(axis, RequestOwn(axis), code)` refuses what was asked of the driver.
  Ticket RequestOwn(int axis);
  void Withdraw(int axis, Ticket ticket);
  /// Makes one and waits for it; withdraws it when the time is over. Not on the cycle.
  TWFaxisResult RunOwnRequest(int axis, TWFtimeout timeout);

  // Errors: their texts, under this driver's id.
  void RegisterError(int code, std::string_view text, unsigned flags) {
    RegisterError1(code, 0, text, flags);
  }
  void RegisterError1(int code, int sub1, std::string_view text, unsigned flags) {
    RegisterError2(code, sub1, 0, text, flags);
  }
  void RegisterError2(int code, int sub1, int sub2, std::string_view text, unsigned flags) {
    RegisterError3(code, sub1, sub2, 0, text, flags);
  }
  void RegisterError3(int code, int sub1, int sub2, int sub3, std::string_view text, unsigned flags);
  /// Under errorDriver: the text for a sub-code that has none, then the table.
  void RegisterErrors(std::string_view generalText, std::span<const TWFerrorRow> table);
  /// Stores the code, so that the motion under way fails, and raises it for the axis.
  virtual bool SetAxisError(int axis, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  /// Stores it on axis 0 and raises it for the driver as a whole.
  virtual bool SetError(int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  // Each of the two steps alone.
  void StoreError(int axis, int code);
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
  // requests to it are not stored, and a wait for them fails.
  void EnterCycle();
  void LeaveCycle();
  [[nodiscard]] bool IsInCycle() const { return stage_ == Stage::cycled; }

  // The cycle's copies between the device and the bound variables.
  void CopyInputs();
  void CopyAxisOutputs();
  void CopyOutputs();

  struct Status {
    enum Code { error = -3, warning = -2, offline = -1, notReady = 0, ready = 1 };
    Code code = offline;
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

  friend class TWFaxisWait;
  [[nodiscard]] TWFaxisRequests& RequestsOf(int axis) const;

  /// Where a named field lies.
  struct IoPlace {
    bool transmitted = false;
    int pdo = 0, offset = 0, code = 0;  ///< index from 0; bits
  };
  [[nodiscard]] std::optional<IoPlace> FindIo(std::string_view name, IoDirection direction) const;

  const std::string name_;
  const int unitId_;
  mutable std::array<TWFaxisRequests, maxAxes> requests_{TWFaxisRequests(axes[0]), TWFaxisRequests(axes[1]),
                                                         TWFaxisRequests(axes[2]), TWFaxisRequests(axes[3]),
                                                         TWFaxisRequests(axes[4]), TWFaxisRequests(axes[5])};
  std::array<std::shared_ptr<TWFaxisRequests>, maxAxes> forwarded_;  ///< each keeps its driver alive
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

// The present message of a driver that may be missing; empty when there is none.
[[nodiscard]] std::string TWFdrv_ErrorText(TWFdrv* driver, int axis = 0);
[[nodiscard]] std::string TWFdrv_WarningText(TWFdrv* driver, int axis = 0);
