#include "web/framework/backups.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "platform/clock.h"
#include "platform/files/files.h"

namespace {

constexpr std::size_t mostEntries = 1024;

/// The uploads that wait in the working folder until somebody has chosen what to restore of them. Only their
/// names are accepted back from a browser.
class StoredUploads {
 public:
  /// Empty when the file can't be written.
  std::string Store(std::string_view content) {
    const std::scoped_lock lock(mutex_);
    std::int64_t number = plat::now().seconds;
    RemoveOlderThan(number - longestWait);
    while (plat::file_status(FileName(number))) ++number;
    std::string name = FileName(number);
    if (!plat::replace_file(name, content)) {
      plat::remove_file(name);
      return {};
    }
    names_.push_back(name);
    return name;
  }

  /// Hands a stored upload over to the caller; false for any other file.
  bool Take(std::string_view name) {
    const std::scoped_lock lock(mutex_);
    return std::erase(names_, name) > 0;
  }

 private:
  static constexpr std::int64_t longestWait = 24 * 3600;  ///< in seconds

  static std::string FileName(std::int64_t number) { return std::to_string(number) + ".bkfile"; }

  /// Removes uploads from which nobody has chosen, in this run or an earlier one.
  static void RemoveOlderThan(std::int64_t oldest) {
    for (const plat::FileEntry& file : plat::list_files("*.bkfile")) {
      std::int64_t number = 0;
      std::from_chars(file.name.data(), file.name.data() + file.name.size(), number);
      if (file.name == FileName(number) && number < oldest) plat::remove_file(file.name);
    }
  }

  std::mutex mutex_;
  std::vector<std::string> names_;
};

StoredUploads& Uploads() {
  static auto& uploads = *new StoredUploads;
  return uploads;
}

bool GetsAccounts(const TWFhttpRequest& request) {
  return request.accessLevel >= levelTWAdministrator;
}

void WriteAlertPage(TWFhttpresource& page, std::string_view kind, std::string_view title,
                    std::string_view text) {
  page.Body("root", "fluid");
  page.Alert(kind, title, text);
  page.EndBody();
  page.EndHtml();
}

}  // namespace

TWFhttpResult TWF_HTTP_JSON_Parameters_BackupInfo::Handle(const TWFhttpRequest& request) {
  std::string name;
  std::string extensions;
  TheApp->GetBackupName(name, extensions);
  SetContentType("application/json");
  BeginObject("BackupName");
  WriteText("name", HTTP_UrlEncode(name + extensions.substr(0, extensions.rfind(','))));
  WriteText("extension", extensions);
  if (request.HasArgument("accounts")) {
    WriteBool("accounts", GetsAccounts(request));
    BeginArray("left_out");
    for (const std::string& profile : TheApp->ProfilesLeftOut()) {
      BeginObject("profile");
      WriteText("name", HTTP_UrlEncode(profile));
      EndNode();
    }
    EndNode();
  }
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_BINARY_Parameters_Backup::Handle(const TWFhttpRequest& request) {
  if (request.HasArgument("accounts") && !GetsAccounts(request)) return TWFhttpResult::unauthorised;
  TWFpackedBackup backup = TheApp->BackupParameters(GetsAccounts(request));
  if (!backup.outdated.empty()) {
    return Unprocessable(fmt::format(
        "The printer cannot save its latest values, so they would be missing. Is its disk full? ({})",
        fmt::join(backup.outdated, ", ")));
  }
  SetContentType("application/octet-stream");
  SetContent(std::move(backup.bytes));
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_HTML_Parameters_RestoreSelection::Handle(const TWFhttpRequest& request) {
  SetScript(
      "function checkAll(toggle, field)\r\n"
      "{\r\n"
      "    if (!field) return;\r\n"
      "    if (!field.length) field = [field];\r\n"  // a section of one file
      "    for (i = 0; i < field.length; i++)\r\n"
      "\t     field[i].checked = toggle.checked ;\r\n"
      "}\r\n");
  std::string message;
  const auto backup = TheApp->InflateBackup(request.GetPart(), message);
  if (!backup) {
    WriteAlertPage(*this, "danger", "Restore error!", TWFapp::StripBrackets(message));
    return TWFhttpResult::done;
  }
  const std::string storedFile = Uploads().Store(request.GetPart());
  if (storedFile.empty()) {
    WriteAlertPage(*this, "danger", "Restore error!", "Cannot create storage file.");
    return TWFhttpResult::done;
  }
  WriteSelection(*backup, storedFile);
  return TWFhttpResult::done;
}

void TWF_HTTP_HTML_Parameters_RestoreSelection::WriteSelection(const TWFbackup& backup,
                                                               const std::string& storedFile) {
  Body("root", "fluid");
  Navbar("Restore from backup: " + backup.name + ' ' + TIME_Format(timeDate | timeOfDay, backup.created));
  Write(
      "<div class=\"form-group\">\r\n"
      "<input type=\"button\" class=\"form-control btn-default\" name=\"Restore\" value=\"Restore\" "
      "onClick=\"document.restore.submit()\">\r\n"
      "</div>\r\n");
  EndNavbar();
  if (backup.entries.size() > mostEntries) {
    Alert("warning", "The list is not complete.",
          SYS_FormatString("Only the first %zu of the backup's %zu entries can be restored here.",
                           mostEntries, backup.entries.size()));
  }
  Printf("<form name=\"restore\" action=\"restore\" method=\"POST\" %s>\r\n", formCharset);
  Write(
      "<div class=\"row\">\r\n"
      "<div class=\"col-xs-4\">\r\n");

  int group = 0;
  bool isGroupOpen = false;
  const auto endGroup = [&] {
    if (std::exchange(isGroupOpen, false)) EndPanel();
  };
  for (std::size_t i = 0; i < std::min(backup.entries.size(), mostEntries); ++i) {
    const TWFbackupEntry& entry = backup.entries[i];
    const std::string title = HTTP_EscapeHtml(entry.title);
    if (entry.IsMark() && entry.path.find("TITLE") != std::string::npos) {
      endGroup();
      ++group;
      isGroupOpen = true;
      Panel(
          SYS_FormatString("<input type=\"checkbox\" name=\"toggle_%d\" value=\"Toggle\" "
                           "onClick=\"checkAll(document.restore.toggle_%d, document.restore.section_%d)\">"
                           "&nbsp;%s",
                           group, group, group, title.c_str()));
    } else if (entry.IsMark() && entry.path.find("COLUMN") != std::string::npos) {
      endGroup();
      Write("</div><div class=\"col-xs-4\">\r\n");
    } else if (TheApp->MayBeRestored(entry.path)) {
      Printf(
          "&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;"
          "<input type=\"checkbox\" name=\"section_%d\" value=\"%d\">&nbsp;%s<br>\r\n",
          group, static_cast<int>(i), title.c_str());
    }
  }
  endGroup();
  Write("</div>\r\n</div>\r\n");
  Printf("<input type=\"hidden\" name=\"restore_path\" value=\"%s\">\r\n", storedFile.c_str());
  Write("</form>\r\n");
  EndBody();
  EndHtml();
}

TWFhttpResult TWF_HTTP_HTML_Parameters_Restore::Handle(const TWFhttpRequest& request) {
  std::string file;
  TWFbackupSelection selection(mostEntries);
  for (const auto& [name, value] : request.arguments) {
    if (name.find("restore_path") != std::string::npos) file = value;
    if (name.find("section_") == std::string::npos) continue;
    std::size_t index = mostEntries;
    std::from_chars(value.data(), value.data() + value.size(), index);
    if (index < selection.size()) selection[index] = true;
  }
  if (std::ranges::find(selection, true) == selection.end()) {
    // The upload stays, for whoever goes back and ticks a box.
    WriteAlertPage(*this, "danger", "Restore failed!", "No file is selected");
    return TWFhttpResult::done;
  }

  std::string message = "<Backup file not found>";
  TWFrestoreResult result;
  if (Uploads().Take(file)) {
    result = TheApp->RestoreBackup(file, selection, message);
    plat::remove_file(file);
  }
  if (result) {
    WriteAlertPage(*this, "success", "Restore completed succesfully.", "Restarting...");
  } else if (!result.replaced.empty()) {
    WriteAlertPage(*this, "warning", "Restore completed in part.", message + ". Restarting...");
  } else {
    WriteAlertPage(*this, "danger", "Restore failed!", TWFapp::StripBrackets(message));
    return TWFhttpResult::done;
  }
  AfterReply([] {
    if (ThePanel) ThePanel->EndModal(TWFpanelApi::dataRestored);
  });
  return TWFhttpResult::done;
}
