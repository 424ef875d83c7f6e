#pragma once

#include <array>
#include <cstdint>
#include <functional>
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
#include "frameworklib/automation/driver/io.h"
#include "frameworklib/automation/driver/values.h"
#include "frameworklib/core/errors.h"
#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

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

/// Names objects of a device: for error messages and for dumps.
struct TWFsdoName {
  int index = 0, subIndex = 0;
  const char* description = "";
};

/// An object of up to 4 bytes with the value that it is to have.
struct TWFsdoValue {
  int index = 0, subIndex = 0, length = 0;
  std::int32_t value = 0;
  const char* text = "";  ///< begins with '1' when the device has to restart for the value to count
};

/// The questions for the present error and the present warning of an axis, which is their one argument. A
/// driver without such a message answers nothing, or an empty text.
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
  /// Returns a TWFinitResult. Called at each connect of the bus, once the device answers.
  virtual int InitDevice() { return initReady; }
  virtual void ReadProcessData() {}
  virtual void Process() {}
  virtual void WriteProcessData() {}
  virtual void Unload() {}

  // Settings and questions, by names that each driver defines. A value of a wrong type is refused.
  virtual bool SetConfig(std::string_view /*name*/, TWFvalues /*values*/) { return false; }
  /// SetConfig by a caller that does not know the kind of driver, which may lack this setting.
  bool OfferConfig(std::string_view name, TWFvalues values) { return SetConfig(name, values.AsOffer()); }
  virtual bool GetInfo(std::string_view /*name*/, TWFvalues /*arguments*/, TWFanswer& /*answer*/) {
    return false;
  }
  // Exchanges with the device that wait for it.
  virtual bool ReadStatus() { return true; }
  virtual bool WriteCommands() { return true; }
  virtual bool UpdateOutputs() { return true; }
  virtual bool ResetFault() { return false; }

  // Bindings to the machine's variables. Channels count from 1. A binding that the driver has no place for is
  // ignored with a line in the log.
  virtual void BindPosition(int axis, plat::Shared<std::int32_t>& variable);
  virtual void BindAxisOutput(int axis, std::string_view name, TWFflag& variable);
  virtual void BindAxisInput(int axis, std::string_view name, TWFflag& variable);
  virtual void BindDigitalIn(int module, int channel, TWFflag& variable);
  virtual void BindDigitalOut(int module, int channel, TWFflag& variable);
  virtual void BindAnalogIn(int module, int channel, TWFanalog variable);
  virtual void BindAnalogOut(int module, int channel, TWFanalog variable);
  // The same, and the channel is shown under another name from now on (empty: its own).
  virtual void BindDigitalInNamed(int module, int channel, TWFflag& variable, std::string_view name);
  void BindDigitalOutNamed(int module, int channel, TWFflag& variable, std::string_view name);
  void BindAnalogInNamed(int module, int channel, TWFanalog variable, std::string_view name);
  void BindAnalogOutNamed(int module, int channel, TWFanalog variable, std::string_view name);
  // The same for axis or module 0. A driver that overrides one of the above keeps its short form with
  // `using`.
  void BindPosition(plat::Shared<std::int32_t>& variable) { BindPosition(0, variable); }
  void BindAxisOutput(std::string_view name, TWFflag& variable) { BindAxisOutput(0, name, variable); }
  void BindAxisInput(std::string_view name, TWFflag& variable) { BindAxisInput(0, name, variable); }
  void BindDigitalIn(int channel, TWFflag& variable) { BindDigitalIn(0, channel, variable); }
  void BindDigitalOut(int channel, TWFflag& variable) { BindDigitalOut(0, channel, variable); }
  void BindAnalogIn(int channel, TWFanalog variable) { BindAnalogIn(0, channel, variable); }
  void BindAnalogOut(int channel, TWFanalog variable) { BindAnalogOut(0, channel, variable); }
  void BindDigitalInNamed(int channel, TWFflag& variable, std::string_view name) {
    BindDigitalInNamed(0, channel, variable, name);
  }
  void BindDigitalOutNamed(int channel, TWFflag& variable, std::string_view name) {
    BindDigitalOutNamed(0, channel, variable, name);
  }
  void BindAnalogInNamed(int channel, TWFanalog variable, std::string_view name) {
    BindAnalogInNamed(0, channel, variable, name);
  }
  void BindAnalogOutNamed(int channel, TWFanalog variable, std::string_view name) {
    BindAnalogOutNamed(0, channel, variable, name);
  }
  // Bind channel first + k * step to the k-th of `variables`, an array or a span of one.
  void BindModuleInRange(int module, int first, int step, auto&& variables) {
    for (int k = 0; auto& variable : variables) BindDigitalIn(module, first + step * k++, variable);
  }
  void BindModuleOutRange(int module, int first, int step, auto&& variables) {
    for (int k = 0; auto& variable : variables) BindDigitalOut(module, first + step * k++, variable);
  }
  void BindModuleAnalogInRange(int module, int first, int step, auto&& variables) {
    for (int k = 0; auto& variable : variables) BindAnalogIn(module, first + step * k++, variable);
  }
  void BindModuleAnalogOutRange(int module, int first, int step, auto&& variables) {
    for (int k = 0; auto& variable : variables) BindAnalogOut(module, first + step * k++, variable);
  }
  void BindDigitalInRange(int first, int step, auto&& variables) {
    BindModuleInRange(0, first, step, variables);
  }
  void BindDigitalOutRange(int first, int step, auto&& variables) {
    BindModuleOutRange(0, first, step, variables);
  }
  void BindAnalogInRange(int first, int step, auto&& variables) {
    BindModuleAnalogInRange(0, first, step, variables);
  }
  void BindAnalogOutRange(int first, int step, auto&& variables) {
    BindModuleAnalogOutRange(0, first, step, variables);
  }

  // Requests; axis_waits.h has them with a wait. Each clears the axis's error. A request withdraws a jog or
  // torque of lower rank (see TWFmotion), as if that had been released.
  virtual void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec);
  /// `mode` is a TWFmoveMode. False: refused.
  virtual bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                    std::int32_t dec, std::int32_t extra);
  virtual void Home(int axis, std::int32_t value1, std::int32_t value2);
  virtual void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp);
  virtual void RequestAxisReset(int axis);
  // Stop and StopWith withdraw a jog. What they do to other motions is up to the driver.
  virtual void Stop(int axis);
  virtual void StopWith(int axis, std::int32_t dec);
  /// Called by whoever has waited in vain. The requests that the axis is not done with fail, without an error
  /// being raised. The driver stops the motor as soon as the device lets it, so that a blocked motor does not
  /// go on to its target when somebody frees it.
  virtual void Abandon(int axis);

  // Questions. All build on IsRequested, which a driver that consists of others overrides.
  [[nodiscard]] virtual bool IsRequested(int axis, TWFmotion motion) const;
  [[nodiscard]] virtual TWFaxisState GetAxisState(int axis) const;
  /// True while a homing, move, jog or torque is requested.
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

  /// The axis's error code or 0; none while a wait for the axis would go on. For callers that cannot wait.
  [[nodiscard]] std::optional<int> Outcome(int axis) const;
  /// Set while the axis is done, to be waited for beside other events. Each request resets it; whoever has
  /// given a request up may set it. Null for an axis that the driver does not use.
  [[nodiscard]] std::shared_ptr<plat::Event> DoneEvent(int axis) const;
  /// Replaces the axis's event by a manual-reset event of the machine, before the cycle starts.
  void SetDoneEvent(int axis, std::shared_ptr<plat::Event> event);

  // For the driver's constructor.
  /// Called for each axis that the driver serves. A wait for a request to any other axis fails.
  void UseAxis(int axis, std::string_view name = {});
  /// The axis stands for an axis of another driver, whose requests, waits, event and stored error it shares.
  void ForwardAxis(int axis, const TWFdrvPtr& driver, int itsAxis);

  // For the driver's state machines. Every request has a ticket. A machine begins with a request, keeps the
  // axis until it is idle again, and finishes with the ticket whose values it has carried out. A newer
  // request that it has not taken over is its next one, so a request that comes at the last moment is neither
  // lost nor taken for done.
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
  /// For an idle axis only: the request of the highest rank. Requests that were withdrawn before they began
  /// end here. A driver that cannot do the motion finishes the request at once.
  [[nodiscard]] std::optional<Request> NextRequest(int axis);
  [[nodiscard]] Request CurrentRequest(int axis, TWFmotion motion) const;
  /// Makes `request` the current one of its kind; true when that has a newer ticket. Only for a state that
  /// goes on to act on the new values.
  bool TakeOver(int axis, Request& request) const;
  /// Ends the waits for this request, which itself goes on: a jog has started or taken new values over, a
  /// move is nearly there. Does nothing when the request was withdrawn meanwhile.
  void Signal(int axis, Ticket ticket);
  /// Ends the request, and a newer one that only withdraws it. Its result is the error that was stored
  /// while it was under way, else `code`, which is then stored and not raised.
  void Finish(int axis, Ticket ticket, int code = 0);

  // A request of the driver's own kind, for whatever else keeps the callers of an axis waiting: setting an
  // encoder, or the joint motion of other drivers' axes. It is served like the others. Any thread.
  /// `Finish(axis, RequestOwn(axis), code)` refuses what was asked of the driver.
  Ticket RequestOwn(int axis);
  void Withdraw(int axis, Ticket ticket);
  /// Makes a request like RequestOwn and waits for its end; withdraws it when the time is over. Not on the
  /// cycle.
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
  /// Registers the texts of errorDriver: one for sub-codes without a text of their own, and those of the
  /// table.
  void RegisterErrors(std::string_view generalText, std::span<const TWFerrorRow> table);
  /// Stores the code, so that the motion under way fails, and raises it for the axis.
  virtual bool SetAxisError(int axis, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  /// Stores the error on axis 0 and raises it for the driver as a whole.
  virtual bool SetError(int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  // The two steps of SetError, each alone.
  void StoreError(int axis, int code);
  void RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text);

  // Named I/O, shown by the monitors.
  void SetIoTable(std::vector<TWFio> rows);
  void AddIoTable(const std::vector<TWFio>& rows);
  void RenameIo(std::string_view name, std::string_view displayName);
  /// Empty without a device.
  [[nodiscard]] TWFioList GetIoList() const;
  /// What an object or field of that list holds: as the driver has received it, or as it was sent last.
  [[nodiscard]] std::int64_t GetIoValue(const TWFioList::Row& row) const;
  enum class IoDirection { any = 0, transmitted = 1, received = 2 };
  /// Where a named field lies on its bus, as one number; 0 when there is none.
  [[nodiscard]] std::uint32_t GetIoAddress(std::string_view name,
                                           IoDirection direction = IoDirection::any) const;
  void SetIoOption(std::string_view name, std::uint32_t value);
  /// A channel or command of the device that follows a word of the machine.
  struct BoundOutput {
    std::string name;  ///< as the monitors show the channel
    std::function<int()> value;
  };
  /// The values are to be asked for only while this driver lives.
  [[nodiscard]] std::vector<BoundOutput> GetBoundOutputs() const;
  /// Watches the received object of that number, from 1.
  void SetPdoWatch(int number, const ACC_PDOWATCH& watch);
  /// With "-debug_auto" only: as if the object had arrived with that value, or had been sent with it last.
  void SimulatePDO(IoDirection direction, int number, std::uint64_t value);

  // Objects of the device.
  /// The rows outlive the driver.
  void AddSdoTable(std::span<const TWFsdoName> rows, std::string_view name);
  bool WriteSdo(int index, int subIndex, int length, std::uint32_t value, std::string_view pattern = {});
  bool WriteSdoBuffer(int index, int subIndex, std::span<const std::uint8_t> data,
                      std::string_view pattern = {});
  enum class Download { all, differences };
  /// Writes a dictionary file into the device. Returns a TWFinitResult. `changed`: there were differences.
  int DownloadDictionary(const std::string& path, Download what = Download::all, bool* changed = nullptr);
  void DumpDictionaries();

  // Objects that the driver reaches in a way of its own, as those behind a soft PLC.
  /// The number of bytes read, 0 when that failed.
  virtual int ReadObject(int /*index*/, int /*subIndex*/, std::span<std::uint8_t> /*buffer*/) { return 0; }
  virtual bool WriteObject(int /*index*/, int /*subIndex*/, std::span<const std::uint8_t> /*data*/) {
    return false;
  }
  /// False when an object could not be read. `changed`: one differs from the list.
  bool CompareDictionary(std::span<const TWFsdoValue> list, bool& changed);
  /// `restart`: a value was written for which the device has to restart.
  bool WriteDictionaryList(std::span<const TWFsdoValue> list, bool& restart);
  /// Writes a file in the form of a soft PLC's dump, or with decimal values. Returns a TWFinitResult.
  int WriteDictionaryFile(const std::string& path);
  /// Called when the soft PLC's link has given the device's process data their place.
  virtual int OnShmLayout() { return 0; }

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
  /// A missing driver (null) is offline.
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
  // For the drivers' own bindings, which the cycle copies: a bit (0 to 63) or a field of an image that lives
  // as long as the driver. A binding beyond the image is ignored.
  void AddInputBit(TWFflag& variable, const ACC_IMAGE& image, int bit);
  void AddOutputBit(ACC_IMAGE& image, int bit, const TWFflag& variable);
  void AddInputWord(TWFanalog variable, const ACC_IMAGE& image, ACC_FIELD field);
  void AddOutputWord(ACC_IMAGE& image, ACC_FIELD field, TWFanalog variable);
  /// Logs that the driver has no place to bind `what`. For a channel, the base's own Bind operation does
  /// that.
  void IgnoreBinding(std::string_view what) const;

 private:
  template <class T>
  struct Copy {
    plat::Shared<T>* to = nullptr;
    const plat::Shared<T>* from = nullptr;
  };
  struct InputBit {
    TWFflag* variable = nullptr;
    const ACC_IMAGE* image = nullptr;
    std::uint64_t mask = 0;
  };
  struct OutputBit {
    ACC_IMAGE* image = nullptr;
    int bit = 0;
    const TWFflag* variable = nullptr;
  };
  struct InputWord {
    TWFanalog variable;
    const ACC_IMAGE* image = nullptr;
    ACC_FIELD field;
  };
  struct OutputWord {
    ACC_IMAGE* image = nullptr;
    ACC_FIELD field;
    TWFanalog variable;
  };
  [[nodiscard]] bool HasPlace(ACC_FIELD field) const;

  friend class TWFaxisWait;
  [[nodiscard]] TWFaxisRequests& RequestsOf(int axis) const;

  /// The name of the channel that begins at that bit of an output image; a made-up name for an image of the
  /// driver's own.
  [[nodiscard]] std::string OutputName(const ACC_IMAGE& image, int bit) const;
  [[nodiscard]] std::optional<TWFioList::Row> FindIo(std::string_view name, IoDirection direction) const;
  /// The line of a dump; empty for an object that is left out.
  [[nodiscard]] std::string DumpObject(const TWFsdoName& row);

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
