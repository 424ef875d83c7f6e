/*
 * Drives a headless Chromium through its DevTools protocol: JSON messages, each ended by a zero
 * byte, over a socket pair. Call sends a command and reads messages until the answer with its
 * number comes; the others go to OnEvent, which gathers page errors in faults_. Run evaluates
 * JavaScript by way of Call, and clicking, filling and waiting are built on Run. Events are read
 * only while a Call waits, so faults show up at the next one. Those that nobody takes fail the
 * test in the destructor.
 */
#include "support/peers/browser.h"
#include "support/host/all_cores.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <chrono>
#include <fstream>
#include <thread>
#include <utility>

#include "frameworklib/http/text.h"
#include "support/test_program.h"

using namespace std::chrono_literals;

namespace {

/// A busy computer may leave the browser little of its time.
constexpr auto patience = 120s;

QString Text(std::string_view text) {
  return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

/// As a string of JavaScript.
std::string Quoted(std::string_view text) {
  // The text is written as an array of one and the brackets are cut off, which leaves the quotes
  // and escapes to the JSON writer: a"b gives ["a\"b"] and then "a\"b".
  const std::string array =
      QJsonDocument(QJsonArray{Text(text)}).toJson(QJsonDocument::Compact).toStdString();
  return array.substr(1, array.size() - 2);
}

std::string Element(std::string_view selector) {
  return "document.querySelector(" + Quoted(selector) + ")";
}

/// In a session of its own, where its many threads do not use up the processor time of the test.
/// It takes its orders at descriptor 3 and answers at 4.
pid_t StartChromium(int socket, const std::string& home) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The copies stay open in the new program, while the original closes itself there
  // (SOCK_CLOEXEC).
  for (const int target : {3, 4}) posix_spawn_file_actions_adddup2(&actions, socket, target);
  for (const int target : {1, 2})
    posix_spawn_file_actions_addopen(&actions, target, "/dev/null", O_WRONLY, 0);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);

  const std::string profile = "--user-data-dir=" + home, homeVariable = "HOME=" + home;
  const char* const arguments[] = {"chromium",
                                   "--headless",
                                   "--no-sandbox",
                                   "--disable-gpu",
                                   "--disable-dev-shm-usage",
                                   "--disable-background-networking",
                                   "--no-proxy-server",
                                   "--remote-debugging-pipe",
                                   profile.c_str(),
                                   nullptr};
  // Nothing else of the test's environment reaches the browser, and its home is the test's own
  // folder.
  const char* const environment[] = {homeVariable.c_str(), "PATH=/usr/bin:/bin", nullptr};
  pid_t process = 0;
  EXPECT_EQ(posix_spawnp(&process, arguments[0], &actions, &attributes, const_cast<char**>(arguments),
                         const_cast<char**>(environment)),
            0);
  AllowAllCores(process);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  return process;
}

}  // namespace

Browser::Browser(TestProgram& program) : program_(program) {
  int ends[2] = {-1, -1};
  EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
  socket_ = plat::Descriptor(ends[0]);
  // Our copy of the browser's end closes with this statement. The browser then holds the only one,
  // so its death ends a read in Receive at once.
  process_ = StartChromium(plat::Descriptor(ends[1]).get(), program.folder.path() / "browser");

  const QJsonValue page = Call("Target.createTarget", {{"url", "about:blank"}})["targetId"];
  // Until session_ is set, commands go to the browser as a whole; afterwards Send addresses them
  // to this page.
  session_ = Call("Target.attachToTarget", {{"targetId", page}, {"flatten", true}})["sessionId"]
                 .toString()
                 .toStdString();
  // Without these the page sends none of the events that OnEvent looks for.
  for (const char* method : {"Page.enable", "Runtime.enable", "Log.enable", "Network.enable"})
    Call(method, {});
  const QString login = "Basic " + QByteArray("simulator:simulator").toBase64();
  Call("Network.setExtraHTTPHeaders", {{"headers", QJsonObject{{"Authorization", login}}}});
  SetWidth(1280);
}

Browser::~Browser() {
  // Must come before the kill, since TakeFaults still asks the browser.
  for (const std::string& fault : TakeFaults()) ADD_FAILURE() << "in the browser: " << fault;
  // With 0 the kill below would hit the test's own process group.
  if (process_ == 0) return;
  // The browser leads a session and process group of its own, so the negative number reaches its
  // helper processes too.
  kill(-process_, SIGKILL);
  waitpid(process_, nullptr, 0);
}

int Browser::Send(const char* method, const QJsonObject& parameters) {
  QJsonObject call{{"id", ++calls_}, {"method", method}, {"params", parameters}};
  if (!session_.empty()) call["sessionId"] = Text(session_);
  const QByteArray bytes = QJsonDocument(call).toJson(QJsonDocument::Compact) + '\0';
  // If the browser is gone, MSG_NOSIGNAL makes this a failed check and not a SIGPIPE that ends the
  // test.
  EXPECT_EQ(send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL), bytes.size());
  return calls_;
}

// Gives the next message, or an empty object when the browser has closed the connection or stays
// silent for the whole of `patience`. One read may bring part of a message or several, so the rest
// is kept in received_.
QJsonObject Browser::Receive() {
  while (received_.find('\0') == std::string::npos) {
    pollfd ready{.fd = socket_.get(), .events = POLLIN, .revents = 0};
    char bytes[1 << 16];
    const bool isReady = poll(&ready, 1, std::chrono::milliseconds(patience).count()) == 1;
    const ssize_t size = isReady ? read(socket_.get(), bytes, sizeof bytes) : 0;
    if (size <= 0) return {};
    received_.append(bytes, size);
  }
  // Copies up to the first zero byte; the erase takes that byte as well, so "{A}\0{B" leaves "{B".
  const QByteArray message(received_.c_str());
  received_.erase(0, message.size() + 1);
  return QJsonDocument::fromJson(message).object();
}

QJsonObject Browser::Call(const char* method, const QJsonObject& parameters) {
  const int id = Send(method, parameters);
  // Whatever is not the answer passes through OnEvent before the next Receive, so no event is
  // lost.
  for (QJsonObject message; !(message = Receive()).isEmpty(); OnEvent(message)) {
    if (message.value("id") == id) return message.value("result").toObject();
  }
  ADD_FAILURE() << "the browser does not answer " << method;
  return {};
}

void Browser::OnEvent(const QJsonObject& event) {
  const QJsonValue method = event["method"], details = event["params"];
  if (method == "Page.javascriptDialogOpening") {
    // Send and not Call: the dialog holds up the page's script, and perhaps the very Call that is
    // reading now. The answer arrives later as a message without a method, which OnEvent passes
    // over.
    Send("Page.handleJavaScriptDialog", {{"accept", true}});
  } else if (method == "Runtime.exceptionThrown") {
    faults_.push_back(details["exceptionDetails"]["exception"]["description"].toString().toStdString());
  } else if (const QJsonValue entry = details["entry"];
             method == "Log.entryAdded" && entry["level"] == "error") {
    faults_.push_back((entry["text"].toString() + ' ' + entry["url"].toString()).toStdString());
  }
}

// A promise is waited for. The value comes back as text, such as "true", and undefined as an empty
// string; an exception becomes a fault.
std::string Browser::Run(std::string_view expression) {
  const QJsonObject answer =
      Call("Runtime.evaluate", {{"expression", Text(expression)}, {"awaitPromise", true}});
  if (answer.contains("exceptionDetails"))
    faults_.push_back(answer["result"]["description"].toString().toStdString());
  return answer["result"]["value"].toVariant().toString().toStdString();
}

// Looks at the condition at least once and lets the tested program run between looks. A fault ends
// the waiting early, but stays in faults_ for TakeFaults.
testing::AssertionResult Browser::Await(std::string_view condition) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (Run(fmt::format("Boolean({})", condition)) != "true") {
    if (std::chrono::steady_clock::now() > end || !faults_.empty()) {
      return testing::AssertionFailure() << "not " << condition << "; the page reads:\n"
                                         << Run("document.body?.innerText.slice(0, 1000)");
    }
    program_.RunFor(100);
  }
  return testing::AssertionSuccess();
}

testing::AssertionResult Browser::Navigate(std::string_view login, std::string_view path) {
  // The mark vanishes with the old page's window. Without it, the old page, complete already,
  // would pass for the new one.
  Run("window.isOldPage = true");
  Call("Page.navigate",
       {{"url", Text(fmt::format("http://{}127.0.0.1:{}/{}", login, program_.WebPort(), path))}});
  return Await("!window.isOldPage && document.readyState === 'complete'");
}

testing::AssertionResult Browser::Open(std::string_view path) {
  return Navigate("", path);
}

testing::AssertionResult Browser::LogIn(std::string_view name, std::string_view password) {
  // The header from the constructor would otherwise go on logging in its own user. Name and
  // password are encoded because ':' and '@' divide them from the rest of the address.
  Call("Network.setExtraHTTPHeaders", {{"headers", QJsonObject()}});
  return Navigate(HTTP_UrlEncode(name) + ':' + HTTP_UrlEncode(password) + '@', "access");
}

// If nothing matches the selector, the script throws on null and Run notes a fault.
void Browser::Click(std::string_view selector) {
  Run(Element(selector) + ".click()");
}

// A value set by script raises no events, so both are sent by hand; they bubble to reach handlers
// on enclosing elements too.
void Browser::Fill(std::string_view selector, std::string_view value) {
  Run(
      fmt::format("{0}.value = {1}; for (const type of ['input', 'change']) {0}.dispatchEvent(new "
                  "Event(type, {{bubbles: true}}))",
                  Element(selector), Quoted(value)));
}

// An element that is not there yet counts as false, so the waiting goes on.
testing::AssertionResult Browser::AwaitText(std::string_view selector, std::string_view part) {
  return Await(fmt::format("{}?.textContent.includes({})", Element(selector), Quoted(part)));
}

std::vector<std::string> Browser::TakeFaults() {
  Run("0");  // hears what has happened meanwhile
  return std::exchange(faults_, {});
}

void Browser::SetWidth(int pixels) {
  Call("Emulation.setDeviceMetricsOverride",
       {{"width", pixels}, {"height", 1000}, {"deviceScaleFactor", 1}, {"mobile", pixels <= 600}});
}

void Browser::TakePictures(std::string_view name) {
  const char* const folder = std::getenv("ELKFW_PICTURES");
  if (!folder) return;
  // Ends with 1280, the width that the constructor set, so later steps find the page as before.
  for (const int width : {400, 1280}) {
    SetWidth(width);
    std::this_thread::sleep_for(300ms);
    const QByteArray picture =
        QByteArray::fromBase64(Call("Page.captureScreenshot", {})["data"].toString().toLatin1());
    std::ofstream(fmt::format("{}/{}_{}.png", folder, name, width), std::ios::binary)
        << picture.toStdString();
  }
}
