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

/// How the initialisation of a device has ended.
enum TWFinitResult {
  initReady = 0,
  initRestartBus = 1,       ///< the buses have to connect again, for example after a firmware update
  initNoConfiguration = 2,  ///< the file with the device's settings is missing
  initDeviceConfigurationInvalid = 3,
  initFirmwareInvalid = 4,
  initConfigurationDataInvalid = 5,  ///< the file has a wrong line, or the device has not taken a setting
  initUpgradeFailed = 6,
  initFailed = 7,
  initDeviceMismatch = 8,
  /// The start goes on, and then the operator is asked to switch the machine off and on. Only for devices of
  /// a soft PLC.
  initRestartProgram = 9,
};

/// Names an object of a device for error messages and dumps. An object is a setting or value that a driver
/// reads or writes one by one, unlike the process data.
struct TWFsdoName {
  int index = 0, subIndex = 0;
  const char* description = "";
};

/// An object of a device, and the value that it is to have. `length` is in bytes, 4 at most.
struct TWFsdoValue {
  int index = 0, subIndex = 0, length = 0;
  std::int32_t value = 0;
  /// Only the first character of this text counts. '1' means that the device has to restart before the value
  /// takes effect.
  const char* text = "";
};

/// The names of two questions to a driver (TWFdrv::GetInfo): for the present error and for the present
/// warning of an axis. The axis's number is their one argument. A driver without such a message answers
/// nothing, or an empty text.
inline constexpr std::string_view infoErrorMessage = "ErrorMessage", infoWarningMessage = "WarningMessage";

/// The base of every device driver. A driver has one bus device at most, and up to six axes, which take the
/// requests of machine control. Bindings copy between the device's data and the machine's variables.
///
/// ReadProcessData, Process and WriteProcessData run on the automation cycle, so they allocate nothing and
/// wait for nobody. The one exception is a setting or value of the device that has to be read or written
/// there one by one, as when a motion begins, a limit has changed or a fault is read. Such a transfer makes
/// the cycle longer, so it is made on a change and never in every cycle.
///
/// Requests and questions may come from any thread. Bindings are made before the cycle starts. Drivers are
/// shared: whoever holds one may go on asking it after the machine was restarted.
class TWFdrv : public TWFerrorUnit {
 public:
  static constexpr int maxAxes = 6;

  /// `unitId` is the number of the unit to which the driver's errors belong.
  TWFdrv(std::string_view name, int unitId);
  ~TWFdrv() override;

  // The driver's own work. The automation calls these functions.
  /// Sets the device up. Called each time that the device answers after its bus was connected. Returns a
  /// TWFinitResult.
  virtual int InitDevice() { return initReady; }
  // In each cycle the automation calls ReadProcessData of all drivers, then Process of all drivers, and then
  // WriteProcessData of all drivers.
  /// Reads the device's status from the process data that has just arrived. The cycle then copies the inputs
  /// to their bound variables.
  virtual void ReadProcessData() {}
  /// Carries out the requests to the axes. Then the machine's tasks run, and the cycle copies bound variables
  /// to the outputs.
  virtual void Process() {}
  /// Completes the process data, which the cycle then sends to the device.
  virtual void WriteProcessData() {}
  /// Gives the device its last orders. Called when the cycle has ended, or when the start has failed.
  virtual void Unload() {}

  // Settings and questions, by names that each driver defines.
  /// Changes the setting `name`. Returns false when the driver refuses the values, for example one of a wrong
  /// type.
  virtual bool SetConfig(std::string_view /*name*/, TWFvalues /*values*/) { return false; }
  /// Changes a setting for a caller that does not know the kind of driver. A driver that lacks the setting
  /// ignores it silently.
  bool OfferConfig(std::string_view name, TWFvalues values) { return SetConfig(name, values.AsOffer()); }
  /// Answers the question `name`. Returns false when the driver has no answer.
  virtual bool GetInfo(std::string_view /*name*/, TWFvalues /*arguments*/, TWFanswer& /*answer*/) {
    return false;
  }
  // Exchanges that wait for the device, and return false when they have failed. Only the drivers of the
  // legacy units have something to exchange here. ReadStatus reads the carriage's measured speed from the
  // motion unit. WriteCommands, in spite of its name, has the motion unit read the encoders of the axes.
  // UpdateOutputs sends either unit its changed parameters.
  virtual bool ReadStatus() { return true; }
  virtual bool WriteCommands() { return true; }
  virtual bool UpdateOutputs() { return true; }
  /// Resets the fault of the device, or has the cycle do so. Returns false when the driver cannot do that.
  virtual bool ResetFault() { return false; }

  // Bindings to the machine's variables. In each cycle the variable of an input takes the input's value, and
  // the variable of an output gives its value to the output. Channels count from 1. `module` is the part of
  // the device that has the channel, or 0 in a device without modules. When a driver has no place for a
  // binding, it ignores the binding and logs a line.
  // With BindAxisOutput the variable gives the axis a command, such as "Power" or "Halt". With BindAxisInput
  // the variable takes a part of the axis's status, such as "Ready" or "Home". With some drivers these two
  // functions bind other signals of the device by their names.
  virtual void BindPosition(int axis, plat::Shared<std::int32_t>& variable);
  virtual void BindAxisOutput(int axis, std::string_view name, TWFflag& variable);
  virtual void BindAxisInput(int axis, std::string_view name, TWFflag& variable);
  virtual void BindDigitalIn(int module, int channel, TWFflag& variable);
  virtual void BindDigitalOut(int module, int channel, TWFflag& variable);
  virtual void BindAnalogIn(int module, int channel, TWFanalog variable);
  virtual void BindAnalogOut(int module, int channel, TWFanalog variable);
  // The following functions bind a channel, and also give it the name under which the monitors show it. With
  // an empty `name` the channel keeps the name that it has.
  virtual void BindDigitalInNamed(int module, int channel, TWFflag& variable, std::string_view name);
  void BindDigitalOutNamed(int module, int channel, TWFflag& variable, std::string_view name);
  void BindAnalogInNamed(int module, int channel, TWFanalog variable, std::string_view name);
  void BindAnalogOutNamed(int module, int channel, TWFanalog variable, std::string_view name);
  // Short forms, for axis 0 or module 0. A driver that overrides one of the functions above hides its short
  // form, and makes it visible again with `using`.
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
  // These bind several channels: channel `first` to the first of `variables`, channel `first + step` to the
  // second, and so on. `variables` is an array or a span.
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

  // Requests to an axis. They return at once; axis_waits.h has functions that also wait for the end. Jog,
  // Move, Home and Torque clear the axis's error. They also withdraw a jog or torque of lower rank (see
  // TWFmotion), as if its button had been released.
  /// Begins a jog, gives a running jog new values, or ends the jog when `on` is false. `direction` is a
  /// TWFdirection. A value given as `keepValue` stays as the axis has it.
  virtual void Jog(int axis, bool on, int direction, std::int32_t speed, std::int32_t acc, std::int32_t dec);
  /// Moves the axis to `target`, or by `target` if `mode` (a TWFmoveMode) is relative. With the mode
  /// `moveStop` it does what Stop does. `extra` is explained at TWFaxis::moveExtra. Returns false when the
  /// driver refuses the move.
  virtual bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                    std::int32_t dec, std::int32_t extra);
  /// Homes the axis, so that its positions get their meaning. `value1` is the slow speed and `value2` the
  /// fast one. The legacy motion unit takes them otherwise (see TWFaxis::homeValue1).
  virtual void Home(int axis, std::int32_t value1, std::int32_t value2);
  /// Has the motor pull with a torque until this function is called with `on` false. `ramp` is in the drive's
  /// own unit. A servo drive does not follow `torque`, but the word TWFaxis::torqueSetPoint.
  virtual void Torque(int axis, bool on, int direction, std::int32_t torque, std::int32_t ramp);
  /// Has a servo drive stop the motion under way, which then fails. In spite of its name this function resets
  /// no fault. Other drivers do nothing.
  virtual void RequestAxisReset(int axis);
  // Stop and StopWith withdraw a jog. What they do to other motions is up to the driver, and so is the
  // meaning of `dec` (see TWFaxis::stopDec).
  virtual void Stop(int axis);
  virtual void StopWith(int axis, std::int32_t dec);
  /// Gives up the requests that the axis is not done with. They fail, but raise no error. To be called after
  /// a wait in vain: the driver stops the motor as soon as the device lets it, so a blocked motor does not go
  /// on to its target when somebody frees it.
  virtual void Abandon(int axis);

  // Questions about an axis. All of them ask IsRequested. So a driver whose axis stands for several other
  // drivers has to override only this function.
  /// Returns true from the moment when a motion of this kind is requested until it has ended, or until the
  /// request is withdrawn.
  [[nodiscard]] virtual bool IsRequested(int axis, TWFmotion motion) const;
  /// Returns what the axis does. A fault is told before all motions. When several motions are requested, the
  /// first of these is told: homing, jog, move, torque.
  [[nodiscard]] virtual TWFaxisState GetAxisState(int axis) const;
  /// True while a homing, move, jog or torque is requested.
  [[nodiscard]] virtual bool IsBusy(int axis) const;
  [[nodiscard]] virtual bool IsJogging(int axis) const { return IsRequested(axis, TWFmotion::jog); }
  [[nodiscard]] virtual bool IsMoving(int axis) const { return IsRequested(axis, TWFmotion::move); }
  [[nodiscard]] virtual bool IsTorqueActive(int axis) const { return IsRequested(axis, TWFmotion::torque); }

  // Short forms for axis 0. A driver that overrides one of the functions above makes its short form visible
  // again with `using`.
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

  /// Returns the code of the axis's last error, or 0 when there is none. Returns nothing while a request is
  /// under way that somebody may have to wait for. This is for callers that cannot wait themselves.
  [[nodiscard]] std::optional<int> Outcome(int axis) const;
  /// Returns an event by which a thread can wait for the axis beside other events. The event is set while the
  /// axis has no request that somebody may have to wait for. Machine control also sets the event when it
  /// gives up a command to the axis. Returns null for an axis that the driver does not use.
  [[nodiscard]] std::shared_ptr<plat::Event> DoneEvent(int axis) const;
  /// Replaces the axis's event by another manual-reset event. To be called before the cycle starts.
  void SetDoneEvent(int axis, std::shared_ptr<plat::Event> event);

  // For the driver's constructor.
  /// Declares an axis that the driver serves. A wait for a request to any other axis fails. Errors call the
  /// axis `name`.
  void UseAxis(int axis, std::string_view name = {});
  /// Makes `axis` stand for the axis `itsAxis` of another driver. The two then share their requests, waits,
  /// event and stored error.
  void ForwardAxis(int axis, const TWFdrvPtr& driver, int itsAxis);

  // For the state machines with which drivers carry requests out. Each request has a ticket. A state machine
  // begins with one request and keeps the axis until it is idle again. At the end it finishes the ticket
  // whose values it has carried out. A newer request that it has not taken over comes next. So a request that
  // comes at the last moment is neither lost nor taken for done.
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
  //     if (request_.on) LetWaitersGo(0, request_.ticket);
  //     else if (Stands()) Go(State::end);
  //     break;
  //   case State::end:
  //     Finish(0, request_.ticket, axes[0].fault ? errorDriverFault : 0);
  //     Go(State::idle);
  using Ticket = TWFticket;
  using Request = TWFrequest;
  /// Returns the request that an idle axis has to begin with, which is the one of the highest rank. Also ends
  /// the requests that were withdrawn before they began. Only for an idle axis. A driver that cannot do the
  /// motion finishes the request at once.
  [[nodiscard]] std::optional<Request> NextRequest(int axis);
  /// Returns the newest request of this kind. Its ticket is 0 when the axis has none.
  [[nodiscard]] Request CurrentRequest(int axis, TWFmotion motion) const;
  /// Replaces `request` by the newest one of its kind, and returns true when that has a newer ticket. Only
  /// for a state that goes on to act on the new values, because the older request then ends together with the
  /// newer one.
  bool TakeOver(int axis, Request& request) const;
  /// Lets go whoever waits for this request, while its motion goes on: a jog has started or taken new values
  /// over, or a move is nearly there. Does nothing when the request was withdrawn meanwhile.
  void LetWaitersGo(int axis, Ticket ticket);
  /// Ends the request, and also a newer one of its kind that is already withdrawn. The request's result is
  /// the error that was stored while it was under way, else `code`. A `code` that becomes the result is also
  /// stored for the axis, but not raised.
  void Finish(int axis, Ticket ticket, int code = 0);

  // Requests of the kind TWFmotion::own. With them a driver keeps the callers of an axis waiting for
  // something else than the axis's own motion, such as the setting of an encoder or the joint motion of other
  // drivers' axes. The driver's state machine serves them like the others. Any thread.
  /// Makes a request of the kind TWFmotion::own, and returns its ticket. With
  /// `Finish(axis, RequestOwn(axis), code)` a driver refuses what it was asked to do: the caller's wait then
  /// fails with the error `code`.
  Ticket RequestOwn(int axis);
  /// Withdraws the request, unless a newer one of its kind has taken its place.
  void Withdraw(int axis, Ticket ticket);
  /// Makes a request of the kind TWFmotion::own, and waits until the driver has carried it out. Withdraws the
  /// request when the wait fails or takes longer than `timeout`. With `noWait` the function returns at once,
  /// and the request goes on. The cycle's thread must not call this function, because that thread carries the
  /// request out.
  TWFaxisResult RunOwnRequest(int axis, TWFtimeout timeout);

  // These register the text of an error under this driver's id, for up to three sub-codes. `flags` are of
  // ErrorFlag.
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
  /// Registers the driver's own errors, which are the sub-codes of errorDriver. `generalText` is for
  /// sub-codes that the table lacks.
  void RegisterErrors(std::string_view generalText, std::span<const TWFerrorRow> table);
  /// Stores the error for the axis, so that the motion under way fails, and raises it. The result is always
  /// true, and has no meaning.
  virtual bool SetAxisError(int axis, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  /// Stores the error for axis 0, and raises it for the driver as a whole. The result is always true, and has
  /// no meaning.
  virtual bool SetError(int code, int sub1 = 0, int sub2 = 0, int sub3 = 0);
  // The two halves of SetError: StoreError raises nothing, and RaiseError stores nothing.
  void StoreError(int axis, int code);
  void RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text);

  // The table that names the driver's process data.
  /// Replaces the whole table.
  void SetIoTable(std::vector<TWFio> rows);
  /// Appends rows to the table.
  void AddIoTable(const std::vector<TWFio>& rows);
  /// Renames the first row called `name` to `displayName`, unless `displayName` is empty.
  void RenameIo(std::string_view name, std::string_view displayName);
  /// Returns the rows of the table that the monitors show. Each row also tells in which process-data object
  /// its bits lie, and where. A driver without a device has no rows.
  [[nodiscard]] TWFioList GetIoList() const;
  /// Returns what an object or field of GetIoList holds. For data to the device this is the last value sent.
  [[nodiscard]] std::int64_t GetIoValue(const TWFioList::Row& row) const;
  enum class IoDirection { any = 0, transmitted = 1, received = 2 };
  /// Returns where a named field lies on its bus, packed into one number (see ACC_IOADDRESS). Returns 0 when
  /// the driver has no such field.
  [[nodiscard]] std::uint32_t GetIoAddress(std::string_view name,
                                           IoDirection direction = IoDirection::any) const;
  /// Sets how long, in ms, a gateway has to wait before it sends the program a newer value of a received
  /// object. The object is the one that holds the named field. Other buses ignore this time. A name that the
  /// driver does not know stands for the first object. `name` must not be that of a sent field, because the
  /// time would then go to the received object with the same number.
  void SetIoOption(std::string_view name, std::uint32_t value);
  /// An output, or a command to an axis, that follows a variable of the machine.
  struct BoundOutput {
    /// The name that the monitors show for an output. A command has a name such as "Power of axis 0".
    std::string name;
    std::function<int()> value;  ///< returns the variable's present value
  };
  /// Returns the device's outputs and the commands to its axes, as far as variables are bound to them. A
  /// command that is bound to several variables comes once for each. The values may be asked for only while
  /// this driver lives. Only tests call this function.
  [[nodiscard]] std::vector<BoundOutput> GetBoundOutputs() const;
  /// Has the log tell of certain values of a received object (see ACC_PDOWATCH). `number` is the object's
  /// number, counted from 1.
  void SetPdoWatch(int number, const ACC_PDOWATCH& watch);
  /// Acts as if a process-data object of the device had just arrived with this value, or had been sent with
  /// it. `number` is the object's number, counted from 1. Does nothing unless the program runs without buses
  /// ("-debug_auto").
  void SimulatePDO(IoDirection direction, int number, std::uint64_t value);

  // Objects of the device. These functions wait for the device.
  /// Names objects for error messages and dumps. DumpDictionaries takes `name` as the extension of their
  /// file. The rows must outlive the driver.
  void AddSdoTable(std::span<const TWFsdoName> rows, std::string_view name);
  /// Writes the lowest `length` bytes of `value`, 1 to 4, into an object. Does everything else as
  /// WriteSdoBuffer does.
  bool WriteSdo(int index, int subIndex, int length, std::uint32_t value, std::string_view pattern = {});
  /// Writes an object, and returns false when that has failed. When the device refuses an object that has a
  /// name (see AddSdoTable), an error with this name is raised. `pattern` is for objects whose numbers are
  /// sent with the highest byte first. It gives the lengths of these numbers, such as "42" for 4 and 2 bytes.
  bool WriteSdoBuffer(int index, int subIndex, std::span<const std::uint8_t> data,
                      std::string_view pattern = {});
  /// Which objects of a dictionary are written: all, or those that have another value in the device.
  enum class Download { all, differences };
  /// Writes the settings of a dictionary file into the device, up to the first failure. Returns a
  /// TWFinitResult. `changed` tells whether the device had other values. Only Download::differences finds
  /// that out, and with Download::all `changed` is false.
  int DownloadDictionary(const std::string& path, Download what = Download::all, bool* changed = nullptr);
  /// Reads all objects that have names, and writes them into files in the form of dictionaries.
  void DumpDictionaries();

  // For drivers that reach the device's objects in a way of their own, for example behind a soft PLC. No
  // driver of this program does that: only tests override ReadObject and WriteObject, and call
  // CompareDictionary, WriteDictionaryList and WriteDictionaryFile.
  /// Reads an object into `buffer`. Returns the number of bytes read, or 0 when that has failed.
  virtual int ReadObject(int /*index*/, int /*subIndex*/, std::span<std::uint8_t> /*buffer*/) { return 0; }
  virtual bool WriteObject(int /*index*/, int /*subIndex*/, std::span<const std::uint8_t> /*data*/) {
    return false;
  }
  /// Compares the device's objects with the list, up to the first object that differs. `changed` tells
  /// whether there was one. Returns false when an object could not be read.
  bool CompareDictionary(std::span<const TWFsdoValue> list, bool& changed);
  /// Writes the objects of the list, up to the first failure. Returns false after a failure. `restart`
  /// becomes true when the device has to restart before a written value counts.
  bool WriteDictionaryList(std::span<const TWFsdoValue> list, bool& restart);
  /// Writes the objects of a dictionary file that has the form for a soft PLC. Returns a TWFinitResult.
  int WriteDictionaryFile(const std::string& path);
  /// Called when the link to the soft PLC has given the device's process data a place in the shared memory.
  /// The result is not used.
  virtual int OnShmLayout() { return 0; }

  // For the automation manager, which calls EnterCycle before a cycle runs the driver, and LeaveCycle
  // afterwards. LeaveCycle lets go whoever waits for an axis. Later requests are not stored, and a wait for
  // them fails.
  void EnterCycle();
  void LeaveCycle();
  [[nodiscard]] bool IsInCycle() const { return stage_ == Stage::cycled; }

  // These copy between the device's data and the bound variables. The cycle calls them. A gateway also calls
  // them while it connects, and a driver may call them for itself.
  /// Copies the device's inputs, and the positions and status of its axes, into the variables bound to them.
  void CopyInputs();
  /// Gives each command to an axis, such as "Power" or "Halt", the value of the variables bound to it.
  void CopyAxisOutputs();
  /// Copies the variables that are bound to the device's outputs into the process data.
  void CopyOutputs();

  /// What the operator is told of an axis.
  struct Status {
    enum Code { error = -3, warning = -2, offline = -1, notReady = 0, ready = 1 };
    Code code = offline;
    std::string text;
  };
  /// Returns the error or warning of the axis, else whether it is ready. A driver that is missing (null) or
  /// has left the cycle is offline.
  [[nodiscard]] static Status GetStatusText(TWFdrv* driver, int axis);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] int ErrorUnitId() const override { return unitId_; }
  [[nodiscard]] std::string ErrorUnitName() const override { return name_; }
  [[nodiscard]] std::string ErrorAxisName(int axis) const override;

  /// The driver's node on a bus. The driver's constructor makes it through ACC_BUS::CreateDevice. Null for a
  /// unit without a device of its own.
  ACC_DEVptr device;
  plat::Guarded<std::string> version;  ///< the firmware version of the device, in at most 128 characters
  plat::Shared<int> logChannel = 0;
  plat::Shared<int> debugLevel = 2;  ///< how much the driver logs, from 0 (little) to 7
  std::array<TWFaxis, maxAxes> axes;

 protected:
  // With these a driver binds a variable to a bit (0 to 63) or a field of an image. An image holds the 64
  // bits of a process-data object, or of a word that the driver makes up. The image has to live as long as
  // the driver. The cycle then copies between the variable and the image. A binding beyond the image is
  // ignored, with a line in the log.
  void AddInputBit(TWFflag& variable, const ACC_IMAGE& image, int bit);
  void AddOutputBit(ACC_IMAGE& image, int bit, const TWFflag& variable);
  void AddInputWord(TWFanalog variable, const ACC_IMAGE& image, ACC_FIELD field);
  void AddOutputWord(ACC_IMAGE& image, ACC_FIELD field, TWFanalog variable);
  /// Logs that the driver has no place to bind `what`. The base has no channels, so its own Bind functions
  /// for channels do nothing else.
  void IgnoreBinding(std::string_view what) const;

 private:
  /// A binding of two words: in each cycle `to` takes the value of `from`. When several variables are bound
  /// to the same command, CopyAxisOutputs joins their values.
  template <class T>
  struct Copy {
    plat::Shared<T>* to = nullptr;
    const plat::Shared<T>* from = nullptr;
  };
  // The bindings of variables to bits and fields of the process data.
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
  /// Returns true when the field lies within one image. Otherwise logs that its binding is ignored.
  [[nodiscard]] bool HasPlace(ACC_FIELD field) const;

  friend class TWFaxisWait;
  /// Returns the requests to this axis. When the axis stands for that of another driver (see ForwardAxis),
  /// these are the requests to the other driver's axis.
  [[nodiscard]] TWFaxisRequests& RequestsOf(int axis) const;

  /// Returns the name under which the monitors show the output that begins at `bit` of `image`. Makes
  /// a name up for an output that the monitors don't show. Such an output lies for example in an image of the
  /// driver's own, from which the driver works out what it sends.
  [[nodiscard]] std::string OutputName(const ACC_IMAGE& image, int bit) const;
  /// Returns the first field of GetIoList that has this name and direction. Letter case does not count.
  [[nodiscard]] std::optional<TWFioList::Row> FindIo(std::string_view name, IoDirection direction) const;
  /// Reads the object from the device, and returns its line for the dump that DumpDictionaries writes. Behind
  /// a soft PLC, the line is empty for an object that the device's dictionary does not contain.
  [[nodiscard]] std::string DumpObject(const TWFsdoName& row);

  const std::string name_;
  const int unitId_;
  mutable std::array<TWFaxisRequests, maxAxes> requests_{TWFaxisRequests(axes[0]), TWFaxisRequests(axes[1]),
                                                         TWFaxisRequests(axes[2]), TWFaxisRequests(axes[3]),
                                                         TWFaxisRequests(axes[4]), TWFaxisRequests(axes[5])};
  /// For an axis that stands for that of another driver (see ForwardAxis), the requests to the other driver's
  /// axis; null for all other axes. Each pointer keeps the other driver alive.
  std::array<std::shared_ptr<TWFaxisRequests>, maxAxes> forwarded_;
  /// Says whether a cycle runs the driver: not yet, now, or not any more.
  enum class Stage : std::uint8_t { before, cycled, over };
  plat::Shared<Stage> stage_ = Stage::before;

  // The bindings. They are made before the cycle starts, and then only read.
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

// These return the present error or warning of the axis. The text is empty when the axis has none, or the
// driver is missing (null).
[[nodiscard]] std::string TWFdrv_ErrorText(TWFdrv* driver, int axis = 0);
[[nodiscard]] std::string TWFdrv_WarningText(TWFdrv* driver, int axis = 0);
