#pragma once

#include <string_view>

#include "frameworklib/http/resource.h"

/// The page "/log.html" with the program's logs. The argument "mode" chooses what the page shows: "live" the
/// log as it grows, "errors" the errors of all log files, "history" the list of finished log files, and
/// "stored" the log file that the argument "file" names.
class TWF_HTTP_HTML_Log_Activity : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  // These functions write the parts of the page.
  /// Writes the field by which the reader chooses what the page shows.
  void WriteViewChoice(std::string_view mode, const TWFhttpRequest& request);
  /// Writes the button that downloads all log files. When the program was started with "-MP", also writes a
  /// button for the report of the print engine.
  void WriteDownloads();
  /// Writes the menu that opens the monitors, each in a browser window of its own. `level` is the access
  /// level of the client.
  void WriteDebugWindows(int level);
  /// Writes a row for each error in the log files, with the newest first.
  void WriteErrors();
  /// Writes a row for each finished log file, with the newest first.
  void WriteHistory();
  /// Writes the lines of a log file. The row with the number `markedRow`, counted from 0, gets a yellow
  /// background. No row has the number -1.
  void WriteStoredLog(std::string_view file, int markedRow);
};

/// The latest lines of the log as JSON, for a browser that follows the log. Each line that the program writes
/// into the log has a number, which counts from 0. The argument "index" is the number of the first line that
/// the browser lacks.
class TWF_HTTP_JSON_Log_Debug : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// All log files as a zip archive. The path is "/Logs-NAME", where any NAME will do.
class TWF_HTTP_BINARY_Log_Download : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The report of the print engine, a program that can run beside this one. ELKfw gets no such report, so the
/// reply is empty. The path is "/Meteor-NAME", where any NAME will do.
class TWF_HTTP_BINARY_Meteor_report : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
