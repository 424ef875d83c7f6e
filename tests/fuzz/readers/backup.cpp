// A backup, from its header to the restored files. The input's first byte tells whether the rest is the file
// as it is, or has the files' contents still to be packed: damage to packed ones only fails their checksum.
#include "frameworklib/core/archives/backup.h"

#include <cstring>
#include <filesystem>

#include "frameworklib/core/app.h"
#include "frameworklib/core/binary_content.h"
#include "fuzz/fuzz_target.h"
#include "platform/text.h"

namespace {

namespace fs = std::filesystem;

constexpr char asItIs = 0, unpacked = 1;
constexpr std::size_t headerSize = 48, entrySize = 88, oldHeaderSize = 3884;

class App : public TWFapp {
  std::vector<TWFbackupEntry> BackupList() const override {
    return {
        {"[TITLE]", "Parameters"}, {"Settings.par", "Settings"}, {"[COLUMN]", ""}, {"users.dat", "Users"}};
  }
  std::vector<std::string> OtherDataFiles() const override { return {"events.dat"}; }
};

std::string Packed(std::string_view bytes) {
  std::int16_t start[2] = {};
  // Copies the version and the entry count without taking them, so they stay part of the header
  // below. Input shorter than four bytes leaves zeros.
  bytes.copy(reinterpret_cast<char*>(start), sizeof start);
  const auto [version, entries] = start;
  const bool isOld = version < 100;
  // With 3 entries the head is 48 + 4 * 88 = 400 bytes; an old one has a fixed 3884. Take cuts
  // this down when less is left.
  std::string file(Take(bytes, isOld ? oldHeaderSize : headerSize + (entries + 1) * entrySize));
  if (file.size() < headerSize) return file;
  const std::string data = compressed(bytes);
  // The unpacked size goes to offset 40 and the packed one to 44, which is why a header cut short
  // has been returned above.
  file.replace(40, 4, number(std::ssize(bytes), 4));
  if (!isOld) file.replace(44, 4, number(std::ssize(data), 4));
  return file + data;
}

class Backup : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    folder.write("Settings.par", "Settings.Speed=3\r\n");
    folder.write("Media/Vinyl", "profile");
    app_.AddAccount(TWFaccounts::users, "anna", "secret", "secret", levelUser);
    fs::remove("admins.dat");
    const std::string file = app_.BackupParameters(true).bytes;
    std::string message;
    const TWFbackup backup = app_.InflateBackup(file, message).value();
    // An old head of 3884 bytes: 2092 for the version and the file, then 64 * 28 = 1792 for the
    // media. The lengths 3 and 5 match the set and media appended below.
    const std::string old = field(number(0, 4) + field("old", 40) + field("Settings.par", 60) + number(3, 4),
                                  oldHeaderSize - 64 * 28) +
                            field(field("Vinyl", 24) + number(5, 4), 64 * 28);
    return {asItIs + file,
            unpacked + file.substr(0, headerSize + (backup.entries.size() + 1) * entrySize) + backup.data,
            unpacked + old + "setmedia"};
  }

  bool Read(std::string_view bytes) override {
    // Only the lowest bit chooses, so 0 and 2 both mean as it is. Empty input gives 0 and thus an
    // empty file.
    const std::string file = TakeByte(bytes) & unpacked ? Packed(bytes) : std::string(bytes);
    folder.write("backup", file);

    std::string message;
    static_cast<void>(BACKUP_GetSize(file));
    if (!app_.InflateBackup(file, message)) return false;
    const TWFrestoreResult result = app_.RestoreBackup("backup", {}, message);
    // Whatever the restore has left in the folder must have an allowed name. All but Logs is then
    // removed, so that no restored file carries over to the next input.
    for (const fs::path& path : fs::directory_iterator(folder.path())) {
      const std::string name = path.filename();
      if (name == "Logs") continue;
      Require(name == "backup" || plat::lower(name) == "media" || app_.MayBeRestored(name),
              name + " may be restored");
      fs::remove_all(path);
    }
    return static_cast<bool>(result);
  }

  App app_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Backup>();
}
