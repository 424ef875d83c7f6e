#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/shared.h"

/// Access levels of an operator.
inline constexpr int levelNone = 0;
inline constexpr int levelUser = 1;
inline constexpr int levelPowerUser = 2;
inline constexpr int levelAdministrator = 3;
inline constexpr int levelTWAdministrator = 4;
inline constexpr int levelDeveloper = 5;

/// One account as "users.dat" and "admins.dat" hold it.
struct TWFaccount {
  char name[32];
  std::uint8_t password[30];  ///< salt and hash, then what an admins' file keeps here in its first record
  std::uint8_t passwordLength;
  std::int8_t level;  ///< in the admins' list one less than the access level
};
static_assert(sizeof(TWFaccount) == 64);

/// The customer's users and the maker's service accounts. Part of the application object; any thread may ask
/// and change. Every change is written to both files at once. Names count up to their 31st byte.
class TWFaccounts {
 public:
  enum List { users = 0, admins = 1 };

  /// The access level of the account that fits, 0 when none does. The panel logs in by password alone
  /// (`checkName` false): an empty `name` then receives the account's name. Takes a few milliseconds for each
  /// account whose password is compared.
  [[nodiscard]] int CheckLogin(std::string& name, std::string_view password, bool checkName) const;

  /// Whether the password is the one of a host setting: in hexadecimal, 8 bytes of salt and 16 of PBKDF2 with
  /// SHA-256 in 10,000 rounds. Nothing fits an empty or damaged text.
  [[nodiscard]] static bool FitsHash(std::string_view password, std::string_view saltAndHash);

  /// 0: added; -1: the name is taken; -3: password and confirmation differ.
  int AddAccount(int list, std::string_view name, std::string_view password, std::string_view confirmation,
                 int level);
  bool ChangePassword(std::string_view name, std::string_view password);
  bool RemoveAccount(std::string_view name);
  /// Name and access level of an entry of a list; false past its end.
  [[nodiscard]] bool GetAccount(int list, int index, std::string& name, int* level) const;
  [[nodiscard]] bool AccountExists(std::string_view name) const;
  /// Grows with every change. Who remembers a login asks again once it did.
  [[nodiscard]] std::uint32_t AccountChanges() const { return changes_; }

  /// Replaces the lists for which a path is given and the file exists, then saves both. False when a file
  /// could not be read, which leaves its list as it is, or could not be written.
  bool LoadAccounts(const char* adminsPath, const char* usersPath);
  /// False when a file could not be written.
  bool SaveAccounts();
  /// Whether an admins' file may be imported: newer than the list in use and undamaged.
  [[nodiscard]] bool CheckAccountsFile(std::string_view path) const;
  /// Replaces the admins by those of such a file, which is read once. False for any other file, which changes
  /// nothing, and when the list could not be written.
  bool ImportAccountsFile(std::string_view path);

 private:
  using Accounts = std::vector<TWFaccount>;

  /// None for a file that may not be imported.
  [[nodiscard]] std::optional<Accounts> ReadImport(std::string_view path) const;
  bool LoadList(List list, const char* path);
  bool SaveList(List list);
  [[nodiscard]] std::array<Accounts, 2> Lists() const;

  mutable std::mutex mutex_;
  std::array<Accounts, 2> lists_;
  plat::Shared<std::uint32_t> changes_ = 0;

  std::mutex fileMutex_;  ///< held by the one thread that reads or writes the files
  /// False for a file that is there but was not read: writing it would lose what it holds.
  std::array<bool, 2> mayWrite_ = {true, true};
};
