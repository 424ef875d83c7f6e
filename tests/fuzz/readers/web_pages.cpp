// What the pages of the web server make of a request that a developer's login has let in. The input's first
// byte tells what kind of body follows: none, a form, JSON, or the file of an upload. Up to the end of the
// line comes the path with its query, and then the body.
#include <fmt/format.h>

#include <QCoreApplication>
#include <QJsonDocument>
#include <filesystem>
#include <set>

#include "app/start_list.h"
#include "frameworklib/core/log/log_index.h"
#include "frameworklib/http/reader.h"
#include "frameworklib/http/resource.h"
#include "frameworklib/http/resource_table.h"
#include "frameworklib/ui/offscreen_application.h"
#include "fuzz/fuzz_target.h"
#include "fuzz/peer.h"
#include "heads/waveform.h"
#include "model/machine_data.h"
#include "model/words/ink_channels.h"
#include "platform/clock.h"
#include "support/watched_machine.h"

namespace {

namespace fs = std::filesystem;

// Turns the input into an HTTP request, sends it through a real socket to the program's own
// reader, and lets the resource tables answer it. The constructor fills the program with a job,
// events, logs and a waveform, so that pages have something to show. Replies are checked, and
// after a request that changes something, Restore resets parameters, files and user accounts for
// the next input. The kinds of body are indexes into the table of content types, so both have to
// keep the same order.
constexpr char none = 0, form = 1, json = 2, upload = 3;
constexpr const char* bodyTypes[] = {"", "application/x-www-form-urlencoded", "application/json",
                                     "multipart/form-data; boundary=X"};

std::set<fs::path> FilesHere() {
  std::set<fs::path> files;
  // The paths start with "./", and folders are included as well as files.
  for (const fs::path& path : fs::recursive_directory_iterator(".")) files.insert(path);
  return files;
}

class WebPages : public FuzzTarget {
 public:
  WebPages() {
    program_.application.commandLine.values["framework_path"] = DATA_FOLDER;
    // The data folder is set before the parameters are created, and they have to exist before Load
    // can fill them.
    program_.application.dataFolder = DATA_FOLDER;
    program_.application.CreateParameters();
    TWFparm::Load();
    LoadMachineData();
    InkChannelCount = 1;
    program_.plotter.AddDriver(std::make_shared<WatchedMachine::Driver>("Unit", "virtual_can:can0:9"));

    PrintJobRecord job;
    job.name = "Roses <1>";
    job.printMode = 1;
    job.inkCount = 1;
    OpenJobRecord(job);
    // The event is counted between opening and closing the record, while the job is the current
    // one.
    CountJobEvent(EventList::LogEvent(eventPause, "Pause", "Lunch <2>"));
    CloseJobRecord(PrintJobRecord::Status::completed);
    AppendEnvLog(plat::now().seconds, 21, 45);
    AppendHeadTemp();
    // One byte for each element of a waveform, which gives the file its full length.
    folder.write(std::string(waveformFolder) + "Reactive.wf", std::string(std::tuple_size_v<Waveform>, '\1'));
    const std::string line = "24/12/26 10:00:00.000|A.Loop| SetError: <3>\r\n";
    folder.write("Logs/1.log", line);
    folder.write(logErrorIndexPath, "1.log;0;" + line);
    // Has to stay the last step: Restore deletes whatever is not in this list, so a file written
    // later in the constructor would be lost.
    files_ = FilesHere();
  }

 private:
  std::vector<std::string> Seeds() override {
    std::string values;
    for (std::size_t i = 0; i < std::tuple_size_v<Waveform>; ++i) values += "7\n";
    // The literals are wrapped in std::string because a char added to a bare literal would move
    // the pointer instead of joining the two.
    std::vector<std::string> seeds = {
        form +
            std::string("/setup_eventlog_apply\nSettings.EventLog.EnableLog=on&CODE_0=12&DESCRIPTION_0=Lunch&"
                        "REMARKS_REQUIRED_0=on"),
        json + std::string("/json/phase_monitor\n{\"log_id\": 1, \"log_enable\": true}"),
        upload + std::string("/wfedit?file=a.txt\n") + values,
        upload + std::string("/restore_selection\n") + program_.application.BackupParameters(false).bytes,
        form + std::string("/restore\nsection_1=1&section_2=4&restore_path=1.bkfile"),
    };
    for (const char* path : {"/set_parm?Settings.PrinterName=%22%3Ca%3E%22",
                             "/set_parm?Motion.Carriage.JogSpeed=5.5",
                             "/info_set?Settings.PrinterName=x",
                             "/info_set?SerialNumber=1&OrderNumber=2",
                             "/access_create_user?user=%3Cb%3E&level=1",
                             "/access_remove_user?user=b",
                             "/access_authenticate?level=2",
                             "/pjlist?name_string=ro&time_range=0&current_page=0",
                             "/PrintedJobs-All.csv?time_range=0",
                             "/xml/joblist?from_id=0&last=1",
                             "/json/jobid-0",
                             "/json/job?id=0",
                             "/xml/events?from_time=0&last=5",
                             "/eventlog?time_range=1",
                             "/json/envlog?index=0",
                             "/log.html?mode=stored&file=1.log&line=1&auth=",
                             "/log.html?mode=history",
                             "/json/logs/debug?index=5",
                             "/json/pdo_monitor?id=0",
                             "/pdo_monitor?id=0&log_level=4&toggle=%22rx%22",
                             "/json/pid_monitor?pid_index=0",
                             "/pid_monitor?pid_index=0",
                             "/phase_monitor?toggle_log=0",
                             "/remote?frame=1&viewer=1",
                             "/remote?mouse=%22down%22&x=5&y=5",
                             "/inkusage_setpn?InkSet.Color1.InkPartNumber=x",
                             "/json/backupname?accounts=1",
                             "/wfedit?save=a.wf&V0=1.5&V1=-2",
                             "/wfedit?commit=b.wf&V0=300",
                             "/wfedit?export=%22a.txt%22&V0=1"}) {
      seeds.push_back(none + std::string(path));
    }
    for (const auto& table : HTTP_ResourceTables()) {
      for (const TWFhttpEntry& entry : table) {
        // Some want more than their path.
        if (const std::string bare = none + entry.text; Read(bare)) seeds.push_back(bare);
      }
    }
    return seeds;
  }

  bool Read(std::string_view bytes) override {
    // The remainder keeps the index inside the table, so a first byte of 6 means JSON.
    const auto kind = static_cast<std::size_t>(TakeByte(bytes)) % std::size(bodyTypes);
    const std::string_view path = Take(bytes, bytes.find('\n'));
    // Take leaves the newline at the front of the rest, and it is skipped here. Without a newline
    // the rest is empty, and substr(1) would throw. For "/a\nb" the path is "/a" and the body "b".
    std::string body(bytes.substr(bytes.empty() ? 0 : 1));
    // The delimiters match the boundary X in the content type. The part has no headers of its own,
    // hence the empty line straight after the first delimiter. This has to come before the request
    // is put together, since Content-Length counts the wrapped body.
    if (kind == upload) body = "--X\r\n\r\n" + body + "\r\n--X--\r\n";

    TWFhttpRequest request;
    if (!Receive(request,
                 fmt::format("{} {} HTTP/1.1\r\nContent-Type: {}\r\nContent-Length: {}\r\n\r\n{}",
                             kind == none ? "GET" : "POST", path, bodyTypes[kind], body.size(), body))) {
      return false;
    }
    // Stands in for the login: the rights are set after the request was read, so nothing in the
    // input can lower them.
    request.accessLevel = levelDeveloper;
    request.userName = "root";
    for (const auto& table : HTTP_ResourceTables()) {
      for (const TWFhttpEntry& entry : table) {
        if (!MatchResource(request.path, entry)) continue;
        const TWFhttpReply reply = entry.resource->Invoke(request);
        // A resource may match the path and still decline, and then the search goes on. The first
        // one that does not decline decides the result.
        if (reply.result == TWFhttpResult::declined) continue;
        Check(request, reply);
        // Restoring is left out for requests that merely read, which spares them the walk through
        // the files. The reply was checked before, while the state it describes was still there.
        if (entry.resource->ChangesSomething(request)) Restore();
        return reply.result == TWFhttpResult::done;
      }
    }
    return false;
  }

  /// The request as the server reads it from a connection.
  [[nodiscard]] bool Receive(TWFhttpRequest& request, std::string_view text) {
    TWFsocket socket;
    // The whole request is sent before the reader starts, so one thread can play both sides in
    // turn.
    Require(socket.Connect("browser", "127.0.0.1", browser_.Port(), 1, false) && browser_.Tell(text),
            "the browser connects");
    TWFhttpReader reader(socket, 1000);
    return request.Read(reader);
  }

  static void Check(const TWFhttpRequest& request, const TWFhttpReply& reply) {
    // Refusals and empty replies carry nothing to check.
    if (reply.result != TWFhttpResult::done || reply.body.empty()) return;
    // The body has to parse as JSON when the request was a GET; replies to other methods are not
    // parsed.
    if (reply.contentType == "application/json" && request.IsMethod("GET")) {
      QJsonParseError error;
      QJsonDocument::fromJson(QByteArray::fromStdString(reply.body), &error);
      Require(error.error == QJsonParseError::NoError, "the answer is JSON");
    }
    if (reply.contentType == "text/html") {
      Require(reply.body.find("<i7>") == std::string::npos, "a text in a page is escaped");
    }
  }

  /// For the next input.
  void Restore() {
    // Work that the request left in Qt's queue runs now, so that it cannot change the state after
    // it was reset.
    QCoreApplication::processEvents();
    for (TWFparm* parameter : TWFparm::All()) parameter->ResetToDefault();
    // The list is complete before anything is deleted. A folder sorts before its contents, so
    // these may be gone when their turn comes, which remove_all accepts.
    for (const fs::path& path : FilesHere()) {
      if (!files_.contains(path)) fs::remove_all(path);
    }
    // Asks for index 0 each time, because removing an account changes the positions of the others.
    // The loop ends when the list of users is empty; administrators are not touched.
    for (std::string name; program_.application.GetAccount(TWFaccounts::users, 0, name, nullptr);) {
      program_.application.RemoveAccount(name);
    }
  }

  const OffscreenApplication application_;
  plat::Event termination_;
  // Takes the event declared above it, so the two must keep this order.
  StartList program_{termination_};
  std::set<fs::path> files_;
  Peer browser_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<WebPages>();
}
