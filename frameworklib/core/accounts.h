#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

/// Access levels, from the lowest to the highest. A higher level allows an operator more. The two highest are
/// meant for the maker's accounts.
inline constexpr int levelNone = 0;
inline constexpr int levelUser = 1;
inline constexpr int levelPowerUser = 2;
inline constexpr int levelAdministrator = 3;
inline constexpr int levelTWAdministrator = 4;
inline constexpr int levelDeveloper = 5;

/// AddAccount returns one of these codes when it refuses an account. The caller can also raise the code as an
/// error, whose box then tells the operator the reason.
inline constexpr int errorNameTaken = -1;
inline constexpr int errorPasswordsDiffer = -3;

/// One account, as the files "users.dat" and "admins.dat" hold it.
struct TWFaccount {
  char name[32];
  /// Salt and hash of the password. In the first record of "admins.dat" they are followed by the stamp of the
  /// file, a number that is higher in each new list that the maker distributes.
  std::uint8_t password[30];
  std::uint8_t passwordLength;  ///< bytes of `password` that salt and hash take
  std::int8_t level;            ///< access level; that of an admin is stored as one less
};
static_assert(sizeof(TWFaccount) == 64);

/// The accounts of the machine in two lists: the customer's users and the maker's admins. Part of the
/// application object. Any thread may ask for accounts and change them. Only the first 31 bytes of a name
/// count. A record is damaged when its access level is outside 1 to 5, its password is longer than the field,
/// or its name has no terminating zero byte. Such a record does not count as an account, but it stays in its
/// file.
///
/// Every change of an account is written to the files at once. When that fails, the operator is told. The
/// change is then lost when the program ends, unless SaveUnsavedAccounts has succeeded before.
class TWFaccounts {
 public:
  enum List { users = 0, admins = 1 };

  virtual ~TWFaccounts() = default;

  /// Returns the access level of the account that the login belongs to, or 0 when there is none. With
  /// `checkName` both name and password have to fit. The panel logs in by password alone: then `checkName` is
  /// false, and an empty `name` receives the name of the account. Each account whose password is compared
  /// takes a few milliseconds.
  [[nodiscard]] int CheckLogin(std::string& name, std::string_view password, bool checkName) const;

  /// Returns true when the password fits the hash that a host setting holds. `saltAndHash` is written in
  /// hexadecimal: 8 bytes of salt and 16 bytes of PBKDF2 with SHA-256 in 10,000 rounds. No password fits an
  /// empty or damaged hash.
  [[nodiscard]] static bool FitsHash(std::string_view password, std::string_view saltAndHash);

  /// Returns the text in a form that hides it from a glance. Each byte is changed in a way that depends on
  /// its place. With `letters` the result has only letters from 'a' to 'z'. These can't be turned back into
  /// the text, because several bytes share each letter. This function does not protect passwords.
  [[nodiscard]] static std::string ScrambleToLetters(std::string_view text, bool letters);

  /// Adds an account to the list `users` or `admins` and returns 0. Returns errorNameTaken when one of the
  /// lists already has that name, or errorPasswordsDiffer when the confirmation differs from the password.
  /// Any other number for `list` adds nothing, but also returns 0.
  int AddAccount(int list, std::string_view name, std::string_view password, std::string_view confirmation,
                 int level);
  /// Gives the account of that name a new password. Returns false when there is no such account.
  bool ChangePassword(std::string_view name, std::string_view password);
  /// Removes the account of that name from its list. Returns false when there is no such account.
  bool RemoveAccount(std::string_view name);
  /// Tells the name and access level of one account of a list. `index` counts the accounts from 0, without
  /// damaged records. Returns false when the list has no account of that index. `level` may be null.
  [[nodiscard]] bool GetAccount(int list, int index, std::string& name, int* level) const;
  /// Returns a copy of the account of that name. The admins are searched first. `list` receives the list in
  /// which the account was found, and may be null.
  [[nodiscard]] std::optional<TWFaccount> FindAccount(std::string_view name, List* list) const;
  [[nodiscard]] bool AccountExists(std::string_view name) const {
    return FindAccount(name, nullptr).has_value();
  }
  /// Returns a number that grows with every change of an account. Whoever remembers a login has to check it
  /// again when this number has changed.
  [[nodiscard]] std::uint32_t AccountChanges() const { return changes_; }

  /// Reads each list for which a path is given, if that file exists. Then saves both lists to "users.dat" and
  /// "admins.dat", so that a list from another path gets into the program's own file. Returns false when a
  /// file could not be read or written. Also returns false for a file that holds only admins who could not
  /// log in, while an admin of the present list can. A list that is not taken over stays as it was.
  bool LoadAccounts(const char* adminsPath, const char* usersPath);
  /// Writes both lists to their files. Returns false when a file could not be written.
  bool SaveAccounts();
  /// Returns false while one of the files lacks the latest changes, because it could not be written.
  [[nodiscard]] static bool AreAccountsSaved();
  /// Writes the lists again when one of the files lacks the latest changes. To be called now and then.
  void SaveUnsavedAccounts();
  /// Returns true when a file of users with this content can be used: it holds at least one sound account, or
  /// it is empty.
  [[nodiscard]] static bool IsUsersFile(std::string_view content);
  /// Returns true when the file is a list of admins that may be imported. It has to be undamaged and newer
  /// than the list in use.
  [[nodiscard]] bool CheckAccountsFile(std::string_view path) const;
  /// Replaces the admins by those of a file, and saves them. The file is refused when CheckAccountsFile
  /// returns false for it, or when none of its passwords is stored as salt and hash, because no admin could
  /// log in then. Returns false when the file was refused or the new list could not be written. The operator
  /// is then told why.
  bool ImportAccountsFile(std::string_view path);

 private:
  using Accounts = std::vector<TWFaccount>;

  /// A subclass overrides this function to show the operator the text, which tells why accounts could not be
  /// saved or imported. A '|' in the text is a line break. Called on the thread that has changed or imported
  /// the accounts, while no lock of this class is held.
  virtual void TellAccountsFailure(const std::string& /*text*/) {}

  /// Writes both lists to their files after an account was changed. When that fails, tells the operator and
  /// returns false.
  bool SaveChange();
  /// Writes both lists to their files. Returns the names of the files that could not be written, or an empty
  /// text.
  [[nodiscard]] std::string SaveLists();
  /// Replaces the admins by those of a file, without saving them. Returns why the file was refused, or an
  /// empty text when it was accepted.
  [[nodiscard]] std::string Import(std::string_view path);
  /// Returns the accounts of a file of admins that is undamaged and newer than the list in use. Returns
  /// nothing for any other file.
  [[nodiscard]] std::optional<Accounts> ReadImport(std::string_view path) const;
  // LoadList, SaveList and TakeList are called while the thread holds LockDataFiles().

  /// Replaces a list by the accounts of a file, if the file exists. Returns false when the file was refused.
  /// The list then stays as it was. A file is refused when it can't be read, when it ends within its first
  /// account, or when it holds only admins who could not log in, while an admin of the present list can.
  bool LoadList(List list, const char* path);
  /// Writes a list to its own file, "users.dat" or "admins.dat". Returns false on failure, and also when the
  /// file must not be written, because the accounts in it could not be read (`mayWrite_`).
  bool SaveList(List list);
  /// Replaces all accounts of a list. From then on the list's file may be written, even if it could not be
  /// read before.
  void TakeList(List list, Accounts accounts);

  /// Returns copies of both lists.
  [[nodiscard]] std::array<Accounts, 2> Lists() const;

  /// Guards `lists_`.
  mutable std::mutex mutex_;
  std::array<Accounts, 2> lists_;
  /// The number that AccountChanges returns.
  plat::Shared<std::uint32_t> changes_ = 0;

  /// False for a list whose file exists but could not be read. That file is not written then, because it
  /// would lose what it holds. Guarded by LockDataFiles().
  std::array<bool, 2> mayWrite_ = {true, true};
};
