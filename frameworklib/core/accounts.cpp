#include "frameworklib/core/accounts.h"

#include <cryptopp/misc.h>
#include <cryptopp/osrng.h>
#include <cryptopp/pwdbased.h>
#include <cryptopp/sha.h>

#include <algorithm>
#include <charconv>
#include <cstddef>
#include <cstring>
#include <optional>
#include <utility>

#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/record.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "platform/files/files.h"

namespace {

/// The file of each list of accounts. TWFaccounts::List is the index.
constexpr const char* fileNames[] = {usersFile, adminsFile};
/// The lists in the order in which a name or password is looked for.
constexpr TWFaccounts::List searchOrder[] = {TWFaccounts::admins, TWFaccounts::users};

/// The largest file of accounts that is read, in bytes. It holds 32,767 accounts. A larger file is refused.
constexpr std::uint64_t largestFile = 32767 * sizeof(TWFaccount);

/// The reason that is given when a list of admins is refused because none of them could log in.
constexpr const char* otherForm = "none of its passwords has the form of this program";

// A stored password is a random salt, followed by the hash of salt and password. Sizes are in bytes.
constexpr std::size_t saltSize = 8;
constexpr std::size_t hashSize = 16;
/// The number of rounds in which a password is hashed. With this number the check of one password takes a few
/// milliseconds. Any other number would make every stored password useless.
constexpr unsigned hashRounds = 10'000;

using Hash = std::array<std::uint8_t, hashSize>;
using StoredPassword = std::array<std::uint8_t, saltSize + hashSize>;

/// Returns the hash of a password with the given salt, which has `saltSize` bytes.
Hash HashOf(std::string_view password, const std::uint8_t* salt) {
  Hash hash;
  CryptoPP::PKCS5_PBKDF2_HMAC<CryptoPP::SHA256>().DeriveKey(
      hash.data(), hash.size(), 0, reinterpret_cast<const std::uint8_t*>(password.data()), password.size(),
      salt, saltSize, hashRounds);
  return hash;
}

/// Returns a new password in the form in which it is stored: a random salt, followed by the hash.
StoredPassword HashWithNewSalt(std::string_view password) {
  StoredPassword stored;
  CryptoPP::OS_GenerateRandomBlock(false, stored.data(), saltSize);
  std::ranges::copy(HashOf(password, stored.data()), stored.begin() + saltSize);
  return stored;
}

/// Gives the account another password. The bytes behind salt and hash stay as they are, because in the first
/// admin's account they hold the stamp of the file.
void SetPassword(TWFaccount& account, const StoredPassword& stored) {
  std::ranges::copy(stored, account.password);
  account.passwordLength = stored.size();
}

/// Returns true when the password belongs to a stored salt and hash.
bool Fits(std::string_view password, const std::uint8_t* stored) {
  const Hash hash = HashOf(password, stored);
  return CryptoPP::VerifyBufsEqual(hash.data(), stored + saltSize, hash.size());
}

/// Returns true when the account's password is stored as salt and hash. A file may also hold passwords in
/// another form, by which nobody can log in.
bool HasOurForm(const TWFaccount& account) {
  return account.passwordLength == sizeof(StoredPassword);
}

bool HasPassword(const TWFaccount& account, std::string_view password) {
  return HasOurForm(account) && Fits(password, account.password);
}

/// Returns true when the account has that name. The name is first brought into the form of the field, which
/// cuts it after 31 bytes.
bool HasName(const TWFaccount& account, std::string_view name) {
  TWFaccount wanted{};
  SetFieldText(wanted.name, name);
  return FieldText(account.name) == FieldText(wanted.name);
}

/// Returns the access level of an account. `list` is the list that holds the account. It matters because
/// admins are stored with a level that is one lower.
int AccessLevel(int list, const TWFaccount& account) {
  return list == TWFaccounts::admins ? account.level + 1 : account.level;
}

/// Returns false for a damaged record, which does not count as an account. Its access level is outside 1 to
/// 5, its password is longer than the field, or its name has no terminating zero byte.
bool IsSound(int list, const TWFaccount& account) {
  const int level = AccessLevel(list, account);
  return level >= levelUser && level <= levelDeveloper && account.passwordLength <= sizeof account.password &&
         std::ranges::find(account.name, '\0') != std::end(account.name);
}

/// Returns true when at least one account of this list of admins can log in.
bool AdmitsAnybody(const std::vector<TWFaccount>& admins) {
  return std::ranges::any_of(admins,
                             [](const auto& a) { return IsSound(TWFaccounts::admins, a) && HasOurForm(a); });
}

/// The place of an account in the two lists.
struct Place {
  TWFaccounts::List list;
  std::size_t index;
};

/// Returns the place of the account of that name, or nothing when there is none. The admins are searched
/// first. Damaged records are passed over.
std::optional<Place> FindPlace(const std::array<std::vector<TWFaccount>, 2>& lists, std::string_view name) {
  for (const auto list : searchOrder) {
    for (std::size_t i = 0; i < lists[list].size(); ++i) {
      if (IsSound(list, lists[list][i]) && HasName(lists[list][i], name)) return Place{list, i};
    }
  }
  return std::nullopt;
}

/// The checksum and the stamp of a file of admins, which both stand in the file's first record. The record
/// has no fields for them: the checksum lies in the last bytes of the name, and the stamp behind salt and
/// hash of the password.
struct Distribution {
  // Places in the file, in bytes from its beginning. The checksum is that of all bytes from `checkedFrom` on.
  static constexpr std::size_t checksumAt = 28, checkedFrom = 32, stampAt = 56;

  explicit Distribution(const TWFaccount& first) {
    const char* const bytes = reinterpret_cast<const char*>(&first);
    std::memcpy(&checksum, bytes + checksumAt, sizeof checksum);
    std::memcpy(&stamp, bytes + stampAt, sizeof stamp);
  }

  /// Writes the stamp into another record, which has become the first one of the file.
  void PutStamp(TWFaccount& first) const {
    std::memcpy(reinterpret_cast<char*>(&first) + stampAt, &stamp, sizeof stamp);
  }

  std::uint32_t checksum = 0;  ///< CRC-32
  std::uint32_t stamp = 0;     ///< grows from one list that the maker distributes to the next
};

/// Returns the accounts that the content of a file holds, without an incomplete record at its end. An empty
/// file holds no accounts. Returns nothing for a file that could not be read, is too large or is shorter than
/// one record.
std::optional<std::vector<TWFaccount>> ReadRecords(std::optional<std::string_view> content) {
  if (!content || content->size() > largestFile) return std::nullopt;
  if (!content->empty() && content->size() < sizeof(TWFaccount)) return std::nullopt;
  std::vector<TWFaccount> records(content->size() / sizeof(TWFaccount));
  std::copy_n(content->data(), records.size() * sizeof(TWFaccount), reinterpret_cast<char*>(records.data()));
  return records;
}

}  // namespace

bool TWFaccounts::FitsHash(std::string_view password, std::string_view saltAndHash) {
  if (saltAndHash.size() != 2 * sizeof(StoredPassword)) return false;
  StoredPassword stored;
  // Each byte is written as two hexadecimal digits.
  for (std::size_t i = 0; i < stored.size(); ++i) {
    const char* const digits = saltAndHash.data() + 2 * i;
    const auto [end, error] = std::from_chars(digits, digits + 2, stored[i], 16);
    if (error != std::errc() || end != digits + 2) return false;
  }
  return Fits(password, stored.data());
}

int TWFaccounts::CheckLogin(std::string& name, std::string_view password, bool checkName) const {
  // Each comparison of a password takes some milliseconds. So it is made with copies of the lists, and other
  // threads need not wait for the lock meanwhile.
  const std::array<Accounts, 2> lists = Lists();
  // Without the name several accounts can fit. The first one counts, and the admins come before the users.
  for (const List list : searchOrder) {
    for (const TWFaccount& account : lists[list]) {
      if (!IsSound(list, account) || (checkName && !HasName(account, name))) continue;
      if (!HasPassword(account, password)) continue;
      if (name.empty()) name = FieldText(account.name);
      return AccessLevel(list, account);
    }
  }
  return levelNone;
}

std::string TWFaccounts::ScrambleToLetters(std::string_view text, bool letters) {
  // The key, and the numbers 77 and 31 below, have no meaning of their own. They only mix up the bytes.
  constexpr std::uint8_t key[32] = {0x6B, 0xD2, 0x19, 0xA7, 0x3C, 0xF0, 0x85, 0x4E, 0xB3, 0x27, 0x9A,
                                    0x51, 0xEC, 0x08, 0x76, 0xC9, 0x2D, 0x94, 0x5F, 0xE1, 0x13, 0xBA,
                                    0x68, 0xD7, 0x40, 0x8C, 0xF5, 0x32, 0xAE, 0x7B, 0x06, 0xC4};
  std::string scrambled;
  for (const char c : text) {
    const auto stepped = static_cast<std::uint8_t>(c * 77 + 31);
    const int byte = stepped ^ key[scrambled.size() % std::size(key)];
    scrambled += static_cast<char>(letters ? 'a' + byte % 26 : byte);
  }
  return scrambled;
}

int TWFaccounts::AddAccount(int list, std::string_view name, std::string_view password,
                            std::string_view confirmation, int level) {
  TWFaccount account{};
  SetFieldText(account.name, name);
  // A hash takes some milliseconds, so it is made before the lock is taken.
  SetPassword(account, HashWithNewSalt(password));
  // In the format of "admins.dat" the level of an admin is one less than his access level.
  account.level = static_cast<std::int8_t>(list == admins ? level - 1 : level);
  {
    const std::scoped_lock lock(mutex_);
    if (FindPlace(lists_, name)) return errorNameTaken;
    if (password != confirmation) return errorPasswordsDiffer;
    // For any other `list` nothing is added, and the call still succeeds. The program has no such call.
    if (list == users || list == admins) lists_[list].push_back(account);
    changes_.fetch_add(1);  // so that remembered logins are checked again
  }
  // When the files can't be written, SaveChange tells the operator. The new account counts all the same.
  SaveChange();
  return 0;
}

bool TWFaccounts::ChangePassword(std::string_view name, std::string_view password) {
  // A hash takes some milliseconds, so it is made before the lock is taken.
  const StoredPassword stored = HashWithNewSalt(password);
  {
    const std::scoped_lock lock(mutex_);
    const auto place = FindPlace(lists_, name);
    if (!place) return false;
    SetPassword(lists_[place->list][place->index], stored);
    changes_.fetch_add(1);  // so that remembered logins are checked again
  }
  // When the files can't be written, SaveChange tells the operator. The new password counts all the same.
  SaveChange();
  return true;
}

bool TWFaccounts::RemoveAccount(std::string_view name) {
  {
    const std::scoped_lock lock(mutex_);
    const auto place = FindPlace(lists_, name);
    if (!place) return false;
    Accounts& accounts = lists_[place->list];
    // The record of the first admin also holds the stamp, a number that tells how new the list of admins is.
    // While an admin is left, the stamp is kept: it is written into the record that comes first after the
    // removal. Without the stamp even an old list of admins could be imported over this one. The list of
    // users has no stamp, so `formerFirst` is not used for a user.
    const Distribution formerFirst(accounts.front());
    accounts.erase(accounts.begin() + static_cast<std::ptrdiff_t>(place->index));
    if (place->list == admins && !accounts.empty()) formerFirst.PutStamp(accounts.front());
    changes_.fetch_add(1);  // so that remembered logins are checked again
  }
  // When the files can't be written, SaveChange tells the operator. The account is removed all the same.
  SaveChange();
  return true;
}

bool TWFaccounts::GetAccount(int list, int index, std::string& name, int* level) const {
  if (list != users && list != admins) return false;
  const std::scoped_lock lock(mutex_);
  for (const TWFaccount& account : lists_[list]) {
    // Each sound account before the wanted one takes 1 off `index`. Damaged records are passed over.
    if (!IsSound(list, account) || index-- != 0) continue;
    name = FieldText(account.name);
    if (level) *level = AccessLevel(list, account);
    return true;
  }
  return false;
}

std::optional<TWFaccount> TWFaccounts::FindAccount(std::string_view name, List* list) const {
  const std::scoped_lock lock(mutex_);
  const auto place = FindPlace(lists_, name);
  if (!place) return std::nullopt;
  if (list) *list = place->list;
  return lists_[place->list][place->index];
}

bool TWFaccounts::IsUsersFile(std::string_view content) {
  const auto records = ReadRecords(content);
  return records && (records->empty() || std::ranges::any_of(*records, [](const auto& account) {
                       return IsSound(users, account);
                     }));
}

bool TWFaccounts::LoadAccounts(const char* adminsPath, const char* usersPath) {
  const auto files = LockDataFiles();
  const bool adminsRead = !adminsPath || LoadList(admins, adminsPath);
  const bool usersRead = !usersPath || LoadList(users, usersPath);
  return SaveAccounts() && adminsRead && usersRead;
}

bool TWFaccounts::LoadList(List list, const char* path) {
  const auto content = plat::read_file(path, largestFile);
  // A missing file is no failure: the list stays as it is.
  if (!content && !plat::file_status(path)) return true;

  // `mayWrite_` becomes false when the list's own file exists but can't be read. The program then does not
  // write that file, because the accounts in it would be lost. A file that could be read may be written, even
  // if it is refused below. Nothing useful is lost then, because such a file holds no whole account, or only
  // admins who could not log in. A file at any other path is never written, so it does not matter here.
  if (std::string_view(path) == fileNames[list]) mayWrite_[list] = content.has_value();
  auto records = ReadRecords(content);
  if (!records) {
    TWFlogger::Printf(0, "cannot read %s", path);
    return false;
  }
  // Admins who could not log in are refused while an admin of the present list can. An empty file holds no
  // such admins. It is accepted, and the list is then empty too.
  const bool locksAdminsOut =
      list == admins && !records->empty() && !AdmitsAnybody(*records) && AdmitsAnybody(Lists()[admins]);
  if (locksAdminsOut) {
    TWFlogger::Printf(0, "cannot load %s: %s", path, otherForm);
    return false;
  }
  TakeList(list, std::move(*records));
  return true;
}

void TWFaccounts::TakeList(List list, Accounts accounts) {
  mayWrite_[list] = true;
  const std::scoped_lock lock(mutex_);
  lists_[list].swap(accounts);
  changes_.fetch_add(1);
}

bool TWFaccounts::SaveAccounts() {
  return SaveLists().empty();
}

bool TWFaccounts::AreAccountsSaved() {
  return !IsUnsaved(usersFile) && !IsUnsaved(adminsFile);
}

void TWFaccounts::SaveUnsavedAccounts() {
  if (!AreAccountsSaved()) SaveAccounts();
}

bool TWFaccounts::SaveChange() {
  const std::string failed = SaveLists();
  if (!failed.empty())
    TellAccountsFailure("Cannot write " + failed + "|The change holds until the program ends.");
  return failed.empty();
}

std::string TWFaccounts::SaveLists() {
  const auto files = LockDataFiles();
  std::string failed;
  for (const List list : {admins, users}) {
    if (!SaveList(list)) failed += (failed.empty() ? "" : ", ") + std::string(fileNames[list]);
  }
  return failed;
}

bool TWFaccounts::SaveList(List list) {
  const Accounts accounts = Lists()[list];
  const std::string_view content(reinterpret_cast<const char*>(accounts.data()),
                                 accounts.size() * sizeof(TWFaccount));
  const bool isSaved = mayWrite_[list] && WriteFilter_ReplaceFile(fileNames[list], content);
  // SaveUnsavedAccounts tries again as long as a file is noted as not saved.
  NoteSave(fileNames[list], isSaved);
  if (isSaved) return true;
  TWFlogger::Printf(0, "cannot write %s", fileNames[list]);
  return false;
}

std::optional<TWFaccounts::Accounts> TWFaccounts::ReadImport(std::string_view path) const {
  const auto content = plat::read_file(path, largestFile);
  auto offered = ReadRecords(content);
  if (!offered || offered->empty()) return std::nullopt;

  // In a list that the maker distributes, the first record also holds a checksum and a stamp, which
  // Distribution reads. The stamp grows from one such list to the next.
  const Accounts inUse = Lists()[admins];
  const std::uint32_t stampInUse = inUse.empty() ? 0 : Distribution(inUse.front()).stamp;
  const Distribution distribution(offered->front());
  // The checksum is that of the whole file except the name in its first record, where the checksum itself
  // stands.
  const bool intact =
      distribution.checksum == CRC32_Compute(std::string_view(*content).substr(Distribution::checkedFrom));
  // A list with the stamp that is in use, or with a lower one, is not newer.
  if (distribution.stamp <= stampInUse || !intact) return std::nullopt;
  return offered;
}

bool TWFaccounts::CheckAccountsFile(std::string_view path) const {
  return ReadImport(path).has_value();
}

bool TWFaccounts::ImportAccountsFile(std::string_view path) {
  const std::string refusal = Import(path);
  if (refusal.empty()) return SaveChange();
  const std::string file(path);
  TWFlogger::Printf(0, "cannot import %s: %s", file.c_str(), refusal.c_str());
  TellAccountsFailure("Cannot import " + file + ":|" + refusal);
  return false;
}

std::string TWFaccounts::Import(std::string_view path) {
  const auto files = LockDataFiles();
  // The file is read only once, so that the accounts which are checked are also those which are taken.
  auto offered = ReadImport(path);
  if (!offered) return "it is missing, damaged or not newer";
  if (!AdmitsAnybody(*offered)) return otherForm;  // none of these admins could log in
  TakeList(admins, std::move(*offered));
  return {};
}

std::array<TWFaccounts::Accounts, 2> TWFaccounts::Lists() const {
  const std::scoped_lock lock(mutex_);
  return lists_;
}
