#pragma once

#include <string_view>

#include "frameworklib/http/resource.h"

/// The program's log as it grows, the errors and the list of all log files, or one of those files.
class TWF_HTTP_HTML_Log_Activity : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void WriteViewChoice(std::string_view mode, const TWFhttpRequest& request);
  void WriteDownloads();
  void WriteDebugWindows(int level);
  void WriteErrors();
  void WriteHistory();
  void WriteStoredLog(std::string_view file, int markedRow);
};

/// The latest lines of the log, from the number "index" on.
class TWF_HTTP_JSON_Log_Debug : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// All log files as a zip archive.
class TWF_HTTP_BINARY_Log_Download : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The print engine's report.
class TWF_HTTP_BINARY_Meteor_report : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
