#include "model/machine_info.h"

#include "model/records/data_file.h"
#include "model/records/record_fields.h"
#include "platform/files/files.h"

plat::Guarded<MachineInfo> MachineIdentity;

namespace {

constexpr const char* infoFile = "info.dat";
constexpr std::size_t infoSize = 36;

void InfoFields(auto&& fields, MachineInfo& info) {
  fields.Text(info.manufacturingId, MachineInfo::longestText + 1);
  fields.Number(info.installationDate);
  fields.Text(info.orderNumber, MachineInfo::longestText + 1);
}

}  // namespace

void LoadInfo() {
  MachineInfo info;
  LoadDataFile(infoFile, [&] {
    const auto bytes = plat::read_file(infoFile, infoSize);
    if (!bytes || !IsInfoFile(*bytes)) return false;
    InfoFields(FieldReader(*bytes), info);
    return true;
  });
  MachineIdentity.set(info);
}

bool IsInfoFile(std::string_view content) {
  return content.size() == infoSize;
}

bool SaveInfo() {
  return SaveDataFile(infoFile, [] {
    FieldWriter fields(infoSize);
    MachineIdentity.with([&](MachineInfo& info) {
      InfoFields(fields, info);
      InfoFields(FieldReader(fields.Bytes()), info);
    });
    return plat::replace_file(infoFile, fields.Bytes());
  });
}
