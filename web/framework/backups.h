#pragma once

#include <string>

#include "frameworklib/http/resource.h"

struct TWFbackup;

/// Under which name a browser is to save a backup, and which files it may offer to restore.
class TWF_HTTP_JSON_Parameters_BackupInfo : public TWFhttpresource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// "/Backup-NAME": a new backup of the program's files, whatever the name.
class TWF_HTTP_BINARY_Parameters_Backup : public TWFhttpresource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Takes an uploaded backup and shows what it holds, to choose from.
class TWF_HTTP_HTML_Parameters_RestoreSelection : public TWFhttpresource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void WriteSelection(const TWFbackup& backup, const std::string& storedFile);
};

/// Restores what was chosen there; the program then starts again.
class TWF_HTTP_HTML_Parameters_Restore : public TWFhttpresource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
