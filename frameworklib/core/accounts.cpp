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

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/record.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "platform/files.h"
#include "platform/text.h"

namespace {

constexpr const char* fileNames[] = {"users.dat", "admins.dat"};
/// The lists in the order in which a name or password is looked for.
constexpr TWFaccounts::List searchOrder[] = {TWFaccounts::admins, TWFaccounts::users};

constexpr std::uint64_t largestFile = 32767 * sizeof(TWFaccount);

constexpr std::size_t saltSize = 8;
constexpr std::size_t hashSize = 16;
/// A check takes a few milliseconds. Another number makes every stored password useless.
constexpr unsigned hashRounds = 10'000;

using Hash = std::array<std::uint8_t, hashSize>;
using StoredPassword = std::array<std::uint8_t, saltSize + hashSize>;

Hash HashOf(std::string_view password, const std::uint8_t* salt) {
  Hash hash;
  CryptoPP::PKCS5_PBKDF2_HMAC<CryptoPP::SHA256>().DeriveKey(
      hash.data(), hash.size(), 0, reinterpret_cast<const std::uint8_t*>(password.data()), password.size(),
      salt, saltSize, hashRounds);
  return hash;
}

StoredPassword Store(std::string_view password) {
  StoredPassword stored;
  CryptoPP::OS_GenerateRandomBlock(false, stored.data(), saltSize);
  std::ranges::copy(HashOf(password, stored.data()), stored.begin() + saltSize);
  return stored;
}

/// The rest of the field stays: in an admins' file it holds the stamp.
void SetPassword(TWFaccount& account, const StoredPassword& stored) {
  std::ranges::copy(stored, account.password);
  account.passwordLength = stored.size();
}

bool Fits(std::string_view password, const std::uint8_t* stored) {
  const Hash hash = HashOf(password, stored);
  return CryptoPP::VerifyBufsEqual(hash.data(), stored + saltSize, hash.size());
}

bool HasPassword(const TWFaccount& account, std::string_view password) {
  return account.passwordLength == sizeof(StoredPassword) && Fits(password, account.password);
}

bool HasName(const TWFaccount& account, std::string_view name) {
  constexpr std::size_t longest = sizeof account.name - 1;
  return plat::cut(FieldText(account.name), longest) == plat::cut(name, longest);
}

int AccessLevel(int list, const TWFaccount& account) {
  return list == TWFaccounts::admins ? account.level + 1 : account.level;
}

/// Null when neither list has the name.
template <class Lists>
auto Find(Lists& lists, std::string_view name) -> decltype(lists[0].data()) {
  for (const auto list : searchOrder) {
    const auto found = std::ranges::find_if(lists[list], [&](const auto& a) { return HasName(a, name); });
    if (found != lists[list].end()) return &*found;
  }
  return nullptr;
}

/// What an admins' file says of itself in its first record.
struct Distribution {
  static constexpr std::size_t checksumAt = 28, checkedFrom = 32, stampAt = 56;

  explicit Distribution(const TWFaccount& first) {
    const char* const bytes = reinterpret_cast<const char*>(&first);
    std::memcpy(&checksum, bytes + checksumAt, sizeof checksum);
    std::memcpy(&stamp, bytes + stampAt, sizeof stamp);
  }

  std::uint32_t checksum = 0;  ///< of all that follows it
  std::uint32_t stamp = 0;     ///< grows from one file to the next
};

/// The whole records of a file. None when it cannot be read or holds only a torn one.
std::optional<std::vector<TWFaccount>> ReadRecords(const std::optional<std::string>& content) {
  if (!content) return std::nullopt;
  std::vector<TWFaccount> records(content->size() / sizeof(TWFaccount));
  if (records.empty() && !content->empty()) return std::nullopt;
  std::copy_n(content->data(), records.size() * sizeof(TWFaccount), reinterpret_cast<char*>(records.data()));
  return records;
}

}  // namespace

bool TWFaccounts::FitsHash(std::string_view password, std::string_view saltAndHash) {
  if (saltAndHash.size() != 2 * sizeof(StoredPassword)) return false;
  StoredPassword stored;
  for (std::size_t i = 0; i < stored.size(); ++i) {
    const char* const digits = saltAndHash.data() + 2 * i;
    const auto [end, error] = std::from_chars(digits, digits + 2, stored[i], 16);
    if (error != std::errc() || end != digits + 2) return false;
  }
  return Fits(password, stored.data());
}

int TWFaccounts::CheckLogin(std::string& name, std::string_view password, bool checkName) const {
  // On copies: comparing takes too long for a lock.
  const std::array<Accounts, 2> lists = Lists();
  for (const List list : searchOrder) {
    for (const TWFaccount& account : lists[list]) {
      if ((checkName && !HasName(account, name)) || !HasPassword(account, password)) continue;
      if (name.empty()) name = FieldText(account.name);
      return AccessLevel(list, account);
    }
  }
  return levelNone;
}

int TWFaccounts::AddAccount(int list, std::string_view name, std::string_view password,
                            std::string_view confirmation, int level) {
  constexpr int nameTaken = -1;
  constexpr int passwordsDiffer = -3;

  TWFaccount account{};
  SetFieldText(account.name, name);
  SetPassword(account, Store(password));
  account.level = static_cast<std::int8_t>(list == admins ? level - 1 : level);
  {
    const std::scoped_lock lock(mutex_);
    if (Find(lists_, name)) return nameTaken;
    if (password != confirmation) return passwordsDiffer;
    if (list == users || list == admins) lists_[list].push_back(account);
    changes_.fetch_add(1);
  }
  SaveAccounts();
  return 0;
}

bool TWFaccounts::ChangePassword(std::string_view name, std::string_view password) {
  const StoredPassword stored = Store(password);
  {
    const std::scoped_lock lock(mutex_);
    TWFaccount* const account = Find(lists_, name);
    if (!account) return false;
    SetPassword(*account, stored);
    changes_.fetch_add(1);
  }
  SaveAccounts();
  return true;
}

bool TWFaccounts::RemoveAccount(std::string_view name) {
  {
    const std::scoped_lock lock(mutex_);
    const TWFaccount* const account = Find(lists_, name);
    if (!account) return false;
    for (Accounts& list : lists_)
      std::erase_if(list, [account](const TWFaccount& a) { return &a == account; });
    changes_.fetch_add(1);
  }
  SaveAccounts();
  return true;
}

bool TWFaccounts::GetAccount(int list, int index, std::string& name, int* level) const {
  if (list != users && list != admins) return false;
  const std::scoped_lock lock(mutex_);
  const Accounts& accounts = lists_[list];
  if (index < 0 || static_cast<std::size_t>(index) >= accounts.size()) return false;
  const TWFaccount& account = accounts[index];
  name = FieldText(account.name);
  if (level) *level = AccessLevel(list, account);
  return true;
}

bool TWFaccounts::AccountExists(std::string_view name) const {
  const std::scoped_lock lock(mutex_);
  return Find(lists_, name) != nullptr;
}

bool TWFaccounts::LoadAccounts(const char* adminsPath, const char* usersPath) {
  const bool adminsRead = !adminsPath || LoadList(admins, adminsPath);
  const bool usersRead = !usersPath || LoadList(users, usersPath);
  return SaveAccounts() && adminsRead && usersRead;
}

bool TWFaccounts::LoadList(List list, const char* path) {
  const std::scoped_lock fileLock(fileMutex_);
  const auto content = plat::read_file(path, largestFile);
  if (!content && !plat::file_status(path)) return true;

  if (std::string_view(path) == fileNames[list]) mayWrite_[list] = content.has_value();
  auto records = ReadRecords(content);
  if (!records) {
    TWFlogger::Printf(0, "cannot read %s", path);
    return false;
  }
  mayWrite_[list] = true;
  const std::scoped_lock lock(mutex_);
  lists_[list].swap(*records);
  changes_.fetch_add(1);
  return true;
}

bool TWFaccounts::SaveAccounts() {
  const std::scoped_lock fileLock(fileMutex_);
  const bool adminsSaved = SaveList(admins);
  return SaveList(users) && adminsSaved;
}

bool TWFaccounts::SaveList(List list) {
  const Accounts accounts = Lists()[list];
  const std::string_view content(reinterpret_cast<const char*>(accounts.data()),
                                 accounts.size() * sizeof(TWFaccount));
  if (mayWrite_[list] && WriteFilter_ReplaceFile(fileNames[list], content)) return true;
  TWFlogger::Printf(0, "cannot write %s", fileNames[list]);
  return false;
}

std::optional<TWFaccounts::Accounts> TWFaccounts::ReadImport(std::string_view path) const {
  const auto content = plat::read_file(path, largestFile);
  auto offered = ReadRecords(content);
  if (!offered || offered->empty()) return std::nullopt;

  const Accounts inUse = Lists()[admins];
  const std::uint32_t stampInUse = inUse.empty() ? 0 : Distribution(inUse.front()).stamp;
  const Distribution distribution(offered->front());
  const bool intact =
      distribution.checksum == CRC32_Compute(std::string_view(*content).substr(Distribution::checkedFrom));
  if (distribution.stamp <= stampInUse || !intact) return std::nullopt;
  return offered;
}

bool TWFaccounts::CheckAccountsFile(std::string_view path) const {
  return ReadImport(path).has_value();
}

bool TWFaccounts::ImportAccountsFile(std::string_view path) {
  {
    const std::scoped_lock fileLock(fileMutex_);
    auto offered = ReadImport(path);
    if (!offered) {
      TWFlogger::Printf(0, "cannot import %s", std::string(path).c_str());
      return false;
    }
    mayWrite_[admins] = true;
    const std::scoped_lock lock(mutex_);
    lists_[admins].swap(*offered);
  }
  return SaveAccounts();
}

std::array<TWFaccounts::Accounts, 2> TWFaccounts::Lists() const {
  const std::scoped_lock lock(mutex_);
  return lists_;
}
