#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "drivers/device_object.h"
#include "drivers/io_rows.h"
#include "drivers/keys.h"
#include "frameworklib/automation/driver/driver.h"

/// The kinds of lines that a driver writes into its log. A line is written when the driver's debug level is
/// at least the number of the line's kind, so each higher level adds details. From `logFaults` to
/// `logRegisters` these are mainly the faults, the motions, the steps of a motion, changes of the device's
/// status and commands, and some further values.
enum LogLevel { logAlways = 0, logFaults = 1, logProgress = 2, logSteps = 3, logWords = 4, logRegisters = 5 };

/// The base of all drivers in this folder. What a driver offers stands in tables: its settings and questions,
/// and the device's channels, objects, named inputs and outputs, and errors. This class has the functions
/// that look things up in these tables.
///
/// A driver's constructor declares the device, its process data, its channels and the tables. Process data
/// are the inputs and outputs that device and program exchange all the time. The static function `Create` of
/// a driver only makes it; whoever calls `Create` then registers the driver with the automation. TWFdrv says
/// which threads may call what.
class FieldDriver : public TWFdrv {
 public:
  // These bind the machine's variables to the channels that the driver has offered (OfferChannels). A binding
  // to any other channel is ignored, with a line in the log.
  using TWFdrv::BindAnalogIn, TWFdrv::BindAnalogOut, TWFdrv::BindDigitalIn, TWFdrv::BindDigitalOut;
  void BindDigitalIn(int module, int channel, TWFflag& variable) override;
  void BindDigitalOut(int module, int channel, TWFflag& variable) override;
  void BindAnalogIn(int module, int channel, TWFanalog variable) override;
  void BindAnalogOut(int module, int channel, TWFanalog variable) override;
  /// Ignores the setting (see IgnoreKey). Returns false, as TWFdrv does for a driver without settings. A
  /// driver that has settings overrides this function.
  bool SetConfig(std::string_view name, TWFvalues values) override { return !IgnoreKey(name, values); }

  // These read and write objects of the device (SDOs). Each call waits for the device's answer, and a failed
  // transfer becomes a bus error.
  /// Returns the number that the object holds, or nothing when the object could not be read.
  [[nodiscard]] std::optional<std::int64_t> ReadNumber(DeviceObject object);
  /// Returns the object's text up to its first zero byte, or nothing when the object could not be read.
  [[nodiscard]] std::optional<std::string> ReadText(DeviceObject object);
  /// Writes the low bytes of `value` into the object, and returns false when that failed. If the device
  /// refuses an object that one of the driver's tables names (AddSdoTable), the driver raises an error that
  /// tells this name, in place of the bus error.
  bool Write(DeviceObject object, std::int64_t value);
  /// Write and WriteIfChanged write `value` into the object and note it in `kept`. WriteIfChanged writes
  /// nothing when the object has this value already, and then returns true. The value is noted even if the
  /// write fails, so that the cycle does not repeat a failed write for ever.
  bool Write(KeptObject& kept, std::int64_t value);
  bool WriteIfChanged(KeptObject& kept, std::int64_t value);

  // These write into the driver's log. They take no memory, so the automation cycle may call them.
  /// Returns true when lines of this kind are written at the driver's present debug level.
  [[nodiscard]] bool Logs(LogLevel level) const { return debugLevel >= level; }
  /// Writes one line if the driver's debug level is at least `level`. `format` is a format of printf.
  void Log(LogLevel level, const char* format, ...) const __attribute__((format(printf, 3, 4)));
  /// Writes one line if the driver's debug level is at least `level`. The line consists of `prefix`, the
  /// names of all bits that are set in `word`, and `suffix`. `names` begins with the name of bit 0. Nothing
  /// is put between two names, so most names end in a blank of their own.
  void LogBits(LogLevel level, std::string_view prefix, std::uint32_t word,
               std::span<const std::string_view> names, std::string_view suffix = {}) const;

 protected:
  /// Makes the driver of a unit that has no device of its own.
  FieldDriver(std::string_view name, int id);
  /// Makes the driver of the device at this address. `nodeOptions` are flags of ACC_DEV::Option.
  FieldDriver(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions);

  /// Adds rows to the driver's named I/O: the names under which the monitors show the process data.
  void DescribeIo(std::span<const io::Row> rows);

  /// The kinds of channels. Channels lie in images. Each image holds the eight bytes of one process-data
  /// object. In an image a digital channel takes one bit, and an analog channel a word of 16 bits.
  enum ChannelKind { digitalIn, digitalOut, analogIn, analogOut };
  /// A row of channels that lie side by side in one image.
  struct Channels {
    static constexpr int anyModule = -1;  ///< for channels that belong to no module of the device
    int first = 1;                        ///< the number of the first channel
    int count = ACC_FIELD::imageBits;     ///< how many channels; those beyond the image's end don't exist
    int bit = 0;                          ///< the bit of the image at which the first channel begins
    /// The part of the device that has these channels. A binding has to name this module, unless it is
    /// `anyModule`.
    int module = anyModule;
  };
  /// Offers a row of channels, so that variables of the machine can be bound to them.
  void OfferChannels(ChannelKind kind, ACC_IMAGE& image, Channels channels);
  /// Offers the whole image as channels, from channel 1 on.
  void OfferChannels(ChannelKind kind, ACC_IMAGE& image) { OfferChannels(kind, image, Channels()); }

  // A driver's SetConfig and GetInfo call these functions with their tables, which keys.h explains. Letter
  // case does not count in the name of a setting or question.
  /// Carries out the setting with this name, and returns false when its values are refused. Returns nothing
  /// when the table lacks the setting.
  std::optional<bool> Configure(std::span<const ConfigKey> keys, std::string_view name, TWFvalues values);
  /// Logs that the driver has no setting `name`. Logs nothing when the setting came by OfferConfig, because
  /// that function allows for a missing setting. Always returns true, because SetConfig of a driver with
  /// settings does not fail for an unknown one. To be called when none of the driver's tables has the
  /// setting.
  bool IgnoreKey(std::string_view name, TWFvalues values) const;
  /// Does the same as Configure, but ignores a setting that the table lacks (see IgnoreKey).
  bool ConfigureOrIgnore(std::span<const ConfigKey> keys, std::string_view name, TWFvalues values);
  /// Answers the question with this name, and returns false when there is no answer to give. Returns nothing
  /// when the table lacks the question.
  std::optional<bool> Answer(std::span<const InfoKey> keys, std::string_view name, TWFvalues arguments,
                             TWFanswer& answer);
  /// Returns true when `number` lies between 1 and `count`. Otherwise returns false, and logs that nothing
  /// with this number can be set. `what` says in the log what is numbered, such as "output".
  [[nodiscard]] bool HasPlaceFor(const char* what, std::int64_t number, int count) const;

  /// Ends the request for a motion that this driver cannot do. Whoever waits for the motion gets a failure,
  /// and the axis keeps the motion's error "not started". This function itself shows the operator no error.
  void Refuse(int axis, const Request& request);

 private:
  /// A row of channels that the driver has offered, and the image in which they lie.
  struct Offer {
    ChannelKind kind;
    ACC_IMAGE* image;
    Channels channels;
  };
  /// The place of one channel in the process data.
  struct Place {
    ACC_IMAGE* image;
    ACC_FIELD field;
  };
  /// Returns the place of a channel, or nothing when the driver has not offered this channel.
  [[nodiscard]] std::optional<Place> FindChannel(ChannelKind kind, int module, int channel) const;

  std::vector<Offer> offers_;
};
