#include "drivers/controllers/gfx4.h"

#include <string>

namespace {

/// The place of the first alarm's level in the process data that the controller gets for a zone.
constexpr ACC_FIELD firstAlarm = ACC_FIELD::Word(3);

// The process data of one zone: what the controller gets, and what it sends.
constexpr io::Row commandRows[] = {
    io::Unsigned(16, "SetPoint"),
    io::Skip(16),
    io::Skip(3),
    io::Bit("Off"),
    io::Bit("Manual"),
    io::Skip(1),
    io::Bit("Remote"),
    io::Skip(9),
    io::Unsigned(16, "AL.threshold"),
};
constexpr io::Row stateRows[] = {
    io::Unsigned(16, "Temp."),
    io::Bit("Alarm (1-4,HB)"),
    io::Bit("Low"),
    io::Bit("High"),
    io::Bit("ERR"),
    io::Bit("SBR"),
    io::Bit("Heating"),
    io::Bit("Cooling"),
    io::Bit("LBA"),
    io::Run(4, io::Bit("AL{}")),
    io::Bit("ALHB"),
    io::Bit("Off"),
    io::Bit("Manual"),
    io::Bit("Remote"),
    io::Skip(16),
    io::Unsigned(16, "Active set"),
};

constexpr DeviceObject softwareVersion{0x100A, 0, 4};
/// Returns the object that holds the level of a zone's second alarm.
constexpr auto secondAlarmObject = [](int zone) { return DeviceObject{0x751A, zone, 2}; };

/// The objects in which the controller notes the name of its dictionary, two characters in each.
constexpr DeviceObject nameObjects[] = {
    {0x2371, 1, 2}, {0x2372, 1, 2}, {0x2371, 2, 2}, {0x2372, 2, 2},
    {0x2371, 3, 2}, {0x2372, 3, 2}, {0x2371, 4, 2}, {0x2372, 4, 2},
};
constexpr DriveDictionary::Kind dictionaryKind{
    .device = "GFX4", .nameObjects = nameObjects, .nameLength = 16};

}  // namespace

std::shared_ptr<GFX4> GFX4::Create(std::string_view name, int id, std::string_view address) {
  return std::make_shared<GFX4>(name, id, address);
}

GFX4::GFX4(std::string_view name, int id, std::string_view address)
    : FieldDriver(name, id, address, ACC_DEV::nodeGuarding), dictionary_(*this, dictionaryKind) {
  for (int number = 1; Zone & zone : zones_) {
    // Only the newest state of the zone counts. Without `latestValue` the states would wait in a queue, and
    // the cycle would see one after the other.
    device->AddRxPDO(&zone.state, 0, ACC_RXPDO::latestValue);
    device->AddTxPDO(&zone.commands);
    // Each zone counts as a module with one channel in each direction: the first word that the controller
    // sends is the zone's temperature, and the first word that it gets is the temperature that the zone is to
    // have.
    const Channels firstWord{.first = 0, .count = 1, .module = number};
    OfferChannels(analogIn, zone.state, firstWord);
    OfferChannels(analogOut, zone.commands, firstWord);
    DescribeIo(std::array{io::Title("Zone " + std::to_string(number)), io::Sent(number)});
    DescribeIo(commandRows);
    DescribeIo(std::array{io::Received(number)});
    DescribeIo(stateRows);
    ++number;
  }
  // "ccr" is the extension of the file into which these objects can be dumped.
  AddSdoTable(ObjectNames(), "ccr");
}

int GFX4::InitDevice() {
  version.set("GFX4 V" + ReadText(softwareVersion).value_or(""));
  // Only the levels of the second alarms are written here. Those of the first alarms are part of the process
  // data (SetFirstAlarm).
  for (int zone = 1; zone <= zoneCount; ++zone) {
    const int level = zones_[zone - 1].secondAlarm;
    // Only a level that has been set and that the zone does not have yet is written. 0 means that no level
    // has been set.
    if (ReadNumber(secondAlarmObject(zone)) != level && level != 0) Write(secondAlarmObject(zone), level);
  }
  return dictionary_.IsOutdated() ? dictionary_.Download() : initReady;
}

bool GFX4::SetConfig(std::string_view name, TWFvalues values) {
  // "ConfigFile" is the path of the dictionary. "Alarm_1" and "Alarm_2" take the number of a zone and a
  // level.
  static constexpr ConfigKey keys[] = {
      {"ConfigFile", [](GFX4& self, std::string_view file) { self.dictionary_.file = file; }},
      {"Alarm_1", Member<&GFX4::SetFirstAlarm>},
      {"Alarm_2", Member<&GFX4::SetSecondAlarm>},
  };
  return ConfigureOrIgnore(keys, name, values);
}

void GFX4::SetFirstAlarm(int zone, std::uint16_t level) {
  if (HasPlaceFor("zone", zone, zoneCount)) zones_[zone - 1].commands.Set(firstAlarm, level);
}

void GFX4::SetSecondAlarm(int zone, std::uint16_t level) {
  if (!HasPlaceFor("zone", zone, zoneCount)) return;
  const bool hasChanged = zones_[zone - 1].secondAlarm.exchange(level) != level;
  // A controller that is not connected gets the level from InitDevice, when it connects.
  if (hasChanged && device->connected) Write(secondAlarmObject(zone), level);
}
