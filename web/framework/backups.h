#pragma once

#include <string>

#include "frameworklib/http/resource.h"

struct TWFbackup;

/// Under which name a browser is to save a backup, and which files it may offer to restore. With
/// "?accounts=1" also whether this client's backup would hold the accounts, and which media profiles it would
/// lack.
class TWF_HTTP_JSON_Parameters_BackupInfo : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// "/Backup-NAME": a new backup of the program's files, whatever the name. Only a TW-Administrator gets the
/// accounts; "?accounts=1" asks for that login in place of leaving them out.
class TWF_HTTP_BINARY_Parameters_Backup : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Takes an uploaded backup and shows what it holds, to choose from.
class TWF_HTTP_HTML_Parameters_RestoreSelection : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void WriteSelection(const TWFbackup& backup, const std::string& storedFile);
};

/// Restores the files that were chosen on the page "/restore_selection"; the program then starts again.
class TWF_HTTP_HTML_Parameters_Restore : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
