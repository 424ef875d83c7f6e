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

/// The page "/restore_selection" lists no more than this number of a backup's entries. Only the listed
/// entries can be restored from a browser.
constexpr std::size_t mostEntries = 1024;

/// The uploaded backups. Each waits as a file in the working folder until somebody has chosen what to restore
/// of it. The browser then sends the name of that file, which is deleted after the restore. Only names of
/// waiting uploads are accepted, because a client could otherwise have any other file deleted.
class StoredUploads {
 public:
  /// Writes an upload to a new file and returns the name of the file. Returns an empty text when the file
  /// can't be written.
  std::string Store(std::string_view content) {
    const std::scoped_lock lock(mutex_);
    std::int64_t number = plat::now().seconds;
    RemoveOlderThan(number - longestWait);
    // An upload of the same second may already have this name.
    while (plat::file_status(FileName(number))) ++number;
    std::string name = FileName(number);
    if (!plat::replace_file(name, content)) {
      // The new file can be there all the same, when only its last flush to the disk has failed. The user is
      // told that the upload was not stored, so nobody will need that file.
      plat::remove_file(name);
      return {};
    }
    names_.push_back(name);
    return name;
  }

  /// Takes an upload off the list, so that nobody else can restore it. From then on the caller has to remove
  /// the file. Returns false when the list does not have that name.
  bool Take(std::string_view name) {
    const std::scoped_lock lock(mutex_);
    return std::erase(names_, name) > 0;
  }

 private:
  /// An upload that has waited longer than this, in seconds, is removed when the next one is stored.
  static constexpr std::int64_t longestWait = 24 * 3600;

  /// Returns the name of the upload with this number. The number is the time of the upload in seconds since
  /// 1970. It is a little higher when several uploads came in the same second.
  static std::string FileName(std::int64_t number) { return std::to_string(number) + ".bkfile"; }

  /// Removes the uploads with a number below `oldest`, also those of earlier runs of the program.
  static void RemoveOlderThan(std::int64_t oldest) {
    for (const plat::FileEntry& file : plat::list_files("*.bkfile")) {
      std::int64_t number = 0;
      std::from_chars(file.name.data(), file.name.data() + file.name.size(), number);
      // The comparison of the names spares all files whose names this class would not have given.
      if (file.name == FileName(number) && number < oldest) plat::remove_file(file.name);
    }
  }

  std::mutex mutex_;
  /// The names of the uploads that this run of the program has stored, and that nobody has taken. An upload
  /// that was removed because of its age stays in this list.
  std::vector<std::string> names_;
};

/// Returns the one object that keeps the uploads. The page "/restore_selection" stores them there, and
/// "/restore" takes them. The object is never destroyed, because connections may still use it while the
/// process ends.
StoredUploads& Uploads() {
  static auto& uploads = *new StoredUploads;
  return uploads;
}

/// Returns true when the client's level is high enough for a backup with the accounts.
bool GetsAccounts(const TWFhttpRequest& request) {
  return request.accessLevel >= levelTWAdministrator;
}

/// Writes a page that consists of one message. `kind` gives the colour of the message: "success", "warning"
/// or "danger".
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
  // `extensions` is one extension, or two as in ".vxbk,.vxx". A new backup gets the first one. The page's
  // script puts the name into a link, so the name is URL-encoded.
  WriteText("name", HTTP_UrlEncode(name + extensions.substr(0, extensions.rfind(','))));
  WriteText("extension", extensions);
  // The page "/parameters" sends this argument, so that it can tell the user what his backup would lack: the
  // accounts, and media profiles with names that a backup can't hold.
  if (request.HasArgument("accounts")) {
    WriteBool("accounts", GetsAccounts(request));
    BeginArray("left_out");
    // These names are URL-encoded as well. The page's script decodes them before it shows them.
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
  // With this argument the client insists on a backup that holds the accounts. So the browser has to ask the
  // user for a login that may have them.
  if (request.HasArgument("accounts") && !GetsAccounts(request)) return TWFhttpResult::unauthorised;
  TWFpackedBackup backup = TheApp->BackupParameters(GetsAccounts(request));
  // A backup is made of the files on the disk. `outdated` names those that lack the latest values, because
  // these values could not be saved.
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
      "    if (!field.length) field = [field];\r\n"  // for a group of one file `field` is no list
      "    for (i = 0; i < field.length; i++)\r\n"
      "\t     field[i].checked = toggle.checked ;\r\n"
      "}\r\n");
  std::string message;
  const auto backup = TheApp->InflateBackup(request.GetPart(), message);
  if (!backup) {
    // Angle brackets mark the message for translation. The web pages are not translated, so the brackets are
    // removed.
    WriteAlertPage(*this, "danger", "Restore error!", TWFapp::StripBrackets(message));
    return TWFhttpResult::done;
  }
  // The upload waits in a file until the user has chosen what to restore.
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
  // The list of a backup holds files, and marks for this page. The mark "[TITLE]" begins a group of files,
  // with a box that ticks all of them. The mark "[COLUMN]" begins a new column of the page. Each file has a
  // box whose value is the file's place in the list. Files that a restore never writes, such as the list of
  // the maker's accounts, are not shown.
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
  // The form of the page "/restore_selection" sends the name of the stored upload as "restore_path". For each
  // ticked box it also sends an argument "section_N", whose value is the file's place in the backup.
  for (const auto& [name, value] : request.arguments) {
    if (name.find("restore_path") != std::string::npos) file = value;
    if (name.find("section_") == std::string::npos) continue;
    // `mostEntries` is too high for the selection. The index keeps this value when the text is no number, and
    // is then ignored.
    std::size_t index = mostEntries;
    std::from_chars(value.data(), value.data() + value.size(), index);
    if (index < selection.size()) selection[index] = true;
  }
  if (std::ranges::find(selection, true) == selection.end()) {
    // The upload is kept, so that the user can go back and tick a box.
    WriteAlertPage(*this, "danger", "Restore failed!", "No file is selected");
    return TWFhttpResult::done;
  }

  // The angle brackets mark a message for translation. The web pages are not translated, so they show the
  // message without its brackets.
  std::string message = "<Backup file not found>";
  TWFrestoreResult result;
  // Take returns false for an unknown name, for example because the upload was already restored.
  if (Uploads().Take(file)) {
    result = TheApp->RestoreBackup(file, selection, message);
    plat::remove_file(file);
  }
  if (result) {
    WriteAlertPage(*this, "success", "Restore completed succesfully.", "Restarting...");
  } else if (!result.replaced.empty()) {
    // Some files are replaced, so the program starts again as after a full restore. The message names the
    // files that were left out, and has no marks for translation. Any angle brackets in it belong to the
    // names of these files, so they stay.
    WriteAlertPage(*this, "warning", "Restore completed in part.", message + ". Restarting...");
  } else {
    WriteAlertPage(*this, "danger", "Restore failed!", TWFapp::StripBrackets(message));
    return TWFhttpResult::done;
  }
  // This ends the panel's run, and the program then starts again. So it has to wait until the browser has got
  // the reply.
  AfterReply([] {
    if (ThePanel) ThePanel->EndModal(TWFpanelApi::dataRestored);
  });
  return TWFhttpResult::done;
}
