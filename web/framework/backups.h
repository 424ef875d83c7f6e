#pragma once

#include <string>

#include "frameworklib/http/resource.h"

struct TWFbackup;

/// Tells a browser the name for the file of a new backup, and the extensions of the files from which a backup
/// can be restored. With the argument "accounts", the reply also tells whether a backup for this client would
/// hold the accounts, and which media profiles a backup would lack. These are profiles with names that are
/// too long for a backup, or that other computers could not store.
class TWF_HTTP_JSON_Parameters_BackupInfo : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Makes a new backup of the program's files and sends it. The path is "/Backup-NAME", where any NAME will
/// do. Only TW-Administrators and developers get the accounts in their backup. With the argument "accounts",
/// a client of a lower level gets no backup. Its browser then asks the user for a higher login.
class TWF_HTTP_BINARY_Parameters_Backup : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Takes a backup that a browser uploads, and shows a page with its files, from which the user chooses those
/// that he wants to restore.
class TWF_HTTP_HTML_Parameters_RestoreSelection : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  /// Writes the page with the list of files. `storedFile` is the name of the file in which the upload waits
  /// for the user's choice.
  void WriteSelection(const TWFbackup& backup, const std::string& storedFile);
};

/// Restores the files that were chosen on the page "/restore_selection". The program then starts again,
/// unless the restore has failed altogether.
class TWF_HTTP_HTML_Parameters_Restore : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
