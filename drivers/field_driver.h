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

/// The debug level from which on a driver logs a line of each kind.
enum LogLevel { logAlways = 0, logFaults = 1, logProgress = 2, logSteps = 3, logWords = 4, logRegisters = 5 };

/// The base of this folder's drivers: the few lines that walk their tables. A driver's constructor declares
/// its device, process data, channels, named I/O and errors; its `Create` only makes it, and the caller
/// registers it. The threads are those of TWFdrv.
class FieldDriver : public TWFdrv {
 public:
  // These bind the channels that the driver has offered, and ignore others with a line in the log.
  using TWFdrv::BindAnalogIn, TWFdrv::BindAnalogOut, TWFdrv::BindDigitalIn, TWFdrv::BindDigitalOut;
  void BindDigitalIn(int module, int channel, TWFflag& variable) override;
  void BindDigitalOut(int module, int channel, TWFflag& variable) override;
  void BindAnalogIn(int module, int channel, TWFanalog variable) override;
  void BindAnalogOut(int module, int channel, TWFanalog variable) override;
  /// A driver without settings ignores every key, with a line in the log.
  bool SetConfig(std::string_view name, TWFvalues values) override { return !IgnoreKey(name, values); }

  // Objects of the device. Each transfer waits for the device, and a failed one becomes a bus error.
  /// None when it could not be read.
  [[nodiscard]] std::optional<std::int64_t> ReadNumber(DeviceObject object);
  /// The text ends at its first zero byte.
  [[nodiscard]] std::optional<std::string> ReadText(DeviceObject object);
  /// Uses TWFdrv::WriteSdo, which raises the failure of a named object under that name.
  bool Write(DeviceObject object, std::int64_t value);
  /// These note the value in `kept` even when the write fails, so that the cycle does not repeat it for ever.
  bool Write(KeptObject& kept, std::int64_t value);
  bool WriteIfChanged(KeptObject& kept, std::int64_t value);

  // The driver's log. Nothing here allocates.
  [[nodiscard]] bool Logs(LogLevel level) const { return debugLevel >= level; }
  void Log(LogLevel level, const char* format, ...) const __attribute__((format(printf, 3, 4)));
  /// Logs `prefix`, the names of the word's set bits, from bit 0 on, and `suffix`.
  void LogBits(LogLevel level, std::string_view prefix, std::uint32_t word,
               std::span<const std::string_view> names, std::string_view suffix = {}) const;

 protected:
  /// A unit without a device of its own.
  FieldDriver(std::string_view name, int id);
  /// `nodeOptions`: of ACC_DEV::Option.
  FieldDriver(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions);

  /// Appends to the named I/O.
  void DescribeIo(std::span<const io::Row> rows);

  /// Channels in a row within one image: bits when they are digital, words of 16 bits when analog.
  enum ChannelKind { digitalIn, digitalOut, analogIn, analogOut };
  struct Channels {
    static constexpr int anyModule = -1;
    int first = 1;                     ///< the number of the first
    int count = ACC_FIELD::imageBits;  ///< at most those that the image has room for
    int bit = 0;                       ///< where the first begins
    int module = anyModule;
  };
  void OfferChannels(ChannelKind kind, ACC_IMAGE& image, Channels channels);
  /// Offers the whole image, from channel 1 on.
  void OfferChannels(ChannelKind kind, ACC_IMAGE& image) { OfferChannels(kind, image, Channels()); }

  // For SetConfig and GetInfo; see keys.h. Letter case does not count. None for a key that the table lacks.
  std::optional<bool> Configure(std::span<const ConfigKey> keys, std::string_view name, TWFvalues values);
  /// Logs that the driver has no such setting, unless the key came by OfferConfig. Always true. For the last
  /// place where a key is looked for.
  bool IgnoreKey(std::string_view name, TWFvalues values) const;
  bool ConfigureOrIgnore(std::span<const ConfigKey> keys, std::string_view name, TWFvalues values);
  std::optional<bool> Answer(std::span<const InfoKey> keys, std::string_view name, TWFvalues arguments,
                             TWFanswer& answer);
  /// Whether a setting's `number` is one of 1 to `count`. Logs that the setting is ignored when it is not.
  [[nodiscard]] bool HasPlaceFor(const char* what, std::int64_t number, int count) const;

  /// Ends the request of a motion that the driver cannot do. Its waiter fails with the motion's error "not
  /// started", which is not raised.
  void Refuse(int axis, const Request& request);

 private:
  struct Offer {
    ChannelKind kind;
    ACC_IMAGE* image;
    Channels channels;
  };
  struct Place {
    ACC_IMAGE* image;
    ACC_FIELD field;
  };
  [[nodiscard]] std::optional<Place> FindChannel(ChannelKind kind, int module, int channel) const;

  std::vector<Offer> offers_;
};
