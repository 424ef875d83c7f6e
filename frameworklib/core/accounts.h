#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

/// Access levels of an operator.
inline constexpr int levelNone = 0;
inline constexpr int levelUser = 1;
inline constexpr int levelPowerUser = 2;
inline constexpr int levelAdministrator = 3;
inline constexpr int levelTWAdministrator = 4;
inline constexpr int levelDeveloper = 5;

/// Why AddAccount refuses an account. The codes can be raised as errors, and then show texts of their own.
inline constexpr int errorNameTaken = -1;
inline constexpr int errorPasswordsDiffer = -3;

/// One account as "users.dat" and "admins.dat" hold it.
struct TWFaccount {
  char name[32];
  std::uint8_t password[30];  ///< salt and hash; in the first record of an admins' file also its stamp
  std::uint8_t passwordLength;
  std::int8_t level;  ///< in the admins' list one less than the access level
};
static_assert(sizeof(TWFaccount) == 64);

/// The customer's users and the maker's service accounts. Part of the application object; any thread may ask
/// and change. Only the first 31 bytes of a name count. A damaged record (a level outside 1 to 5, a password
/// longer than its field, a name without end) stays in its file and is no account.
///
/// Every change is written to both files at once. When that fails the operator is told: the change then ends
/// with the program, unless SaveUnsavedAccounts succeeds before.
class TWFaccounts {
 public:
  enum List { users = 0, admins = 1 };

  virtual ~TWFaccounts() = default;

  /// The access level of the account that fits, 0 when none does. The panel logs in by password alone
  /// (`checkName` false): an empty `name` then receives the account's name. Takes a few milliseconds for each
  /// account whose password is compared.
  [[nodiscard]] int CheckLogin(std::string& name, std::string_view password, bool checkName) const;

  /// Whether the password fits a hash that stands in a host setting: in hexadecimal, 8 bytes of salt and 16
  /// of PBKDF2 with SHA-256 in 10,000 rounds. No password fits an empty or damaged hash.
  [[nodiscard]] static bool FitsHash(std::string_view password, std::string_view saltAndHash);

  /// Hides a text from a glance, byte for byte; with `letters` as 'a' to 'z'. Not for passwords.
  [[nodiscard]] static std::string ScrambleToLetters(std::string_view text, bool letters);

  /// 0: added; else errorNameTaken or errorPasswordsDiffer.
  int AddAccount(int list, std::string_view name, std::string_view password, std::string_view confirmation,
                 int level);
  // False when there is no such account.
  bool ChangePassword(std::string_view name, std::string_view password);
  bool RemoveAccount(std::string_view name);
  /// Name and access level of an entry of a list; false past its end.
  [[nodiscard]] bool GetAccount(int list, int index, std::string& name, int* level) const;
  /// A copy of the account of that name, which is looked for among the admins first. `list` receives where it
  /// was found, and may be null.
  [[nodiscard]] std::optional<TWFaccount> FindAccount(std::string_view name, List* list) const;
  [[nodiscard]] bool AccountExists(std::string_view name) const {
    return FindAccount(name, nullptr).has_value();
  }
  /// Grows with every change of an account. Whoever remembers a login has to check it again then.
  [[nodiscard]] std::uint32_t AccountChanges() const { return changes_; }

  /// Replaces the lists for which a path is given and the file exists, then saves both. False when a file
  /// could not be written, or when one could not be read or would lock all admins out: its list then stays as
  /// it is.
  bool LoadAccounts(const char* adminsPath, const char* usersPath);
  /// False when a file could not be written.
  bool SaveAccounts();
  /// False while a file lacks the latest changes, as it could not be written.
  [[nodiscard]] static bool AreAccountsSaved();
  /// Tries again to write a file that lacks the latest changes. To be called now and then.
  void SaveUnsavedAccounts();
  /// Whether a users' file of this content holds a valid account, or was saved when there was none.
  [[nodiscard]] static bool IsUsersFile(std::string_view content);
  /// Whether an admins' file may be imported: newer than the list in use and undamaged.
  [[nodiscard]] bool CheckAccountsFile(std::string_view path) const;
  /// Replaces the admins by those of a file that CheckAccountsFile would accept, and reads it only once. Any
  /// other file is refused, as is one with no password in this program's form. When the file was refused, or
  /// the new list could not be written, the operator is told and the answer is false.
  bool ImportAccountsFile(std::string_view path);

 private:
  using Accounts = std::vector<TWFaccount>;

  /// Shows the text to the operator. Called without a lock, on the thread that made the change.
  virtual void TellAccountsFailure(const std::string& /*text*/) {}

  /// SaveAccounts for a change that the operator asked for.
  bool SaveChange();
  /// Returns the names of the files that could not be written.
  [[nodiscard]] std::string SaveLists();
  /// Returns why the file is refused; empty when it was taken.
  [[nodiscard]] std::string Import(std::string_view path);
  /// None for a file that may not be imported.
  [[nodiscard]] std::optional<Accounts> ReadImport(std::string_view path) const;
  // Under LockDataFiles().
  bool LoadList(List list, const char* path);
  bool SaveList(List list);
  void TakeList(List list, Accounts accounts);

  [[nodiscard]] std::array<Accounts, 2> Lists() const;

  mutable std::mutex mutex_;
  std::array<Accounts, 2> lists_;
  plat::Shared<std::uint32_t> changes_ = 0;

  /// Under LockDataFiles(). False for a file that is there but was not read: writing it would lose what it
  /// holds.
  std::array<bool, 2> mayWrite_ = {true, true};
};
