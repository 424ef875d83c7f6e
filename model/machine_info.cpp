#include "model/machine_info.h"

#include "model/records/data_file.h"
#include "model/records/record_fields.h"
#include "platform/files/files.h"

plat::Guarded<MachineInfo> MachineIdentity;

namespace {

constexpr const char* infoFile = "info.dat";
constexpr std::size_t infoSize = 36;  ///< in bytes

/// Writes all fields of `info` when `fields` is a FieldWriter, and reads them when it is a FieldReader. The
/// fields have the order of the file. Each text has one more byte than its longest content, for the zero at
/// its end.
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
    if (!bytes || !IsInfoFile(*bytes)) return false;  // LoadDataFile then sets the file aside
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
      // The texts are read back as they stand in the file, because the writer may have cut them.
      InfoFields(FieldReader(fields.Bytes()), info);
    });
    return plat::replace_file(infoFile, fields.Bytes());
  });
}
