/*
 * Starts the simulate script with settings, ports and a terminal of its own, and works the running
 * program from outside. The constructor writes settings and environment before it starts the
 * script. After that the panel and its log are reached over HTTP, the plant through the two
 * terminal files, and processes and threads through /proc and signals. ProgramId finds the program
 * as a child of the script, so EndProgram and LetFail need the script to be there; End gives it
 * up.
 */
#include "support/simulated_run.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QByteArray>
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "frameworklib/http/web.h"
#include "platform/files/files.h"
#include "platform/processes/program.h"
#include "simulation/machines/start_files.h"
#include "support/eventually.h"
#include "support/host/all_cores.h"

namespace {

/// With the id of the process behind a dot.
constexpr const char* raceReports = "races";

/// The two sides of the simulator's terminal.
constexpr const char *typed = "typed", *told = "told";

std::string Ask(int port, std::string_view path) {
  return Client(port).Ask(fmt::format("GET {} HTTP/1.1\r\nAuthorization: Basic {}\r\n\r\n", path,
                                      QByteArray("simulator:simulator").toBase64().toStdString()));
}

}  // namespace

SimulatedRun::SimulatedRun(const std::string& argument, const std::string& display) {
  std::string settings = fmt::format(
      "port.80 = {}\nport.50000 = {}\nport.50001 = {}\nport.502 = {}\nport.51667 = 0\nport.9201 = 0\n",
      web_.number(), commands_.number(), processData_.number(), modbus_.number());
  // The other settings keep the simulator's values; its ports are left out, as those above take
  // their place.
  for (const auto& [name, value] : sim::host_settings) {
    if (!std::string_view(name).starts_with("port.")) settings += fmt::format("{} = {}\n", name, value);
  }
  for (std::size_t model = 0; model < sim::models.size(); ++model) {
    folder.write(fmt::format("{}/host.conf", model), settings);
  }

  setenv("QT_QPA_PLATFORM", display.empty() ? "offscreen" : "xcb", 1);
  if (!display.empty()) setenv("DISPLAY", display.c_str(), 1);
  // What the processes print is dropped, so the thread sanitizer's reports go into files.
  const char* const options = std::getenv("TSAN_OPTIONS");
  const std::string reports = folder.path() / raceReports;
  setenv("TSAN_OPTIONS", fmt::format("{}:log_path={}", options ? options : "", reports).c_str(), 1);
  // Two levels up: a test at /build/tests/unit gives /build.
  const std::string build = std::filesystem::path(plat::program_path()).parent_path().parent_path();
  mkfifo(typed, 0600);
  // Opened for reading and writing, the pipe neither blocks here nor meets an end of file when a
  // writer closes it. With exec the script takes over the shell's process, so the id of script_ is
  // the script's own. The "sh" behind the command fills $0, and "$@" begins with the script's
  // path.
  const std::string withTerminal = fmt::format("exec \"$@\" <>{} >{}", typed, told);
  auto why = plat::RunResult::Outcome::running;
  script_ = plat::Child::start(
      {"/bin/sh", "-c", withTerminal, "sh", SOURCE_FOLDER "/scripts/simulate", build, ".", argument}, {},
      why);
  EXPECT_TRUE(script_);
  if (script_) AllowAllCores(script_->id());
}

SimulatedRun::~SimulatedRun() {
  End();
  // A report such as races.4711 has the stem races. End comes first, so that reports written while
  // the processes stop are found too.
  for (const auto& file : std::filesystem::directory_iterator(folder.path())) {
    if (file.path().stem() == raceReports) ADD_FAILURE() << folder.read(file.path().filename().string());
  }
}

bool SimulatedRun::End() {
  // Moved out first, so a second call, as the destructor's after the test's own, finds nothing and
  // returns false.
  const std::unique_ptr<plat::Child> script = std::move(script_);
  if (!script) return false;
  kill(script->id(), SIGTERM);
  // A script that EndProgram has stopped acts on SIGTERM only once it is continued.
  kill(script->id(), SIGCONT);
  const auto result = script->wait(60'000);
  if (!result) script->kill();
  return result && result->succeeded();
}

bool SimulatedRun::EndProgram() {
  const int program = ProgramId();
  kill(script_->id(), SIGSTOP);  // else it would end the simulator too
  kill(program, SIGTERM);
  return Eventually([&] {
    const std::string status = plat::read_file(fmt::format("/proc/{}/stat", program)).value_or("");
    // The stopped script cannot collect its child, so the ended program stays as a zombie, as in
    // "4711 (ELKfw) Z 4700".
    return status.find(") Z ") != std::string::npos;
  });
}

bool SimulatedRun::ServesItsPanel() const {
  return plat::TcpSocket().connect({.address = 0x7f000001, .port = web_.number()}, 1000) == 0 &&
         BodyOf(Ask(web_.number(), "/remote?frame=1")).starts_with("\xff\xd8");
}

void SimulatedRun::Press(int x, int y) const {
  Ask(web_.number(), fmt::format("/remote?mouse=down&x={}&y={}", x, y));
}

void SimulatedRun::Release(int x, int y) const {
  Ask(web_.number(), fmt::format("/remote?mouse=up&x={}&y={}", x, y));
}

void SimulatedRun::Tap(int x, int y) const {
  Press(x, y);
  Release(x, y);
}

bool SimulatedRun::Initialize() const {
  // The page offers it at its next refresh.
  return Eventually([&] {
    Tap(130, 330);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    return HasLogged("Executing CMD_Z_HOME");
  });
}

bool SimulatedRun::HasStarted(int model) const {
  return plat::read_file(fmt::format("{}/events.log", model)).value_or("").find("Machine ready") !=
         std::string::npos;
}

bool SimulatedRun::HasLogged(std::string_view part) const {
  // The files follow only in batches.
  return Ask(web_.number(), "/json/logs/debug").find(part) != std::string::npos;
}

bool SimulatedRun::IsReady() const {
  return Ask(web_.number(), "/json/status").find("\"Ready") != std::string::npos;
}

void SimulatedRun::Do(std::string_view line) const {
  std::ofstream(folder.path() / typed) << line << std::endl;
}

double SimulatedRun::Value(std::string_view name) const {
  // The answer is looked for behind this point, so that an earlier one for the same name is not
  // taken.
  const std::size_t before = folder.read(told).size();
  Do(fmt::format("show {}", name));
  // A blank and the name filled up to 32 characters: "belt.speed" has 10 and gets 22 blanks, so
  // its number is read from offset 33.
  const std::string beginning = fmt::format(" {:<32}", name);
  std::string answer;
  EXPECT_TRUE(Eventually([&] {
    answer = folder.read(told).substr(before);
    // While the name is not there, find gives npos and this empties the string; the search for the
    // line's end then fails, and the next round reads again.
    answer.erase(0, answer.find(beginning));
    return answer.find('\n') != std::string::npos;
  })) << name;
  return std::atof(answer.c_str() + std::min(beginning.size(), answer.size()));
}

bool SimulatedRun::LetFail(std::string_view thread) const {
  const std::string program = std::to_string(ProgramId());
  for (const auto& each : std::filesystem::directory_iterator("/proc/" + program + "/task")) {
    std::string name;
    std::getline(std::ifstream(each.path() / "comm"), name);
    if (name != thread) continue;
    const int id = std::stoi(each.path().filename());
    // tgkill names the thread; with kill the kernel could hand the signal to another one.
    return syscall(SYS_tgkill, std::stoi(program), id, SIGSEGV) == 0;
  }
  return false;
}

int SimulatedRun::ProgramId() const {
  for (const auto& process : std::filesystem::directory_iterator("/proc")) {
    std::ifstream status(process.path() / "stat");
    int id = 0, parent = 0;
    std::string name, state;
    // The parent tells this run's program from that of another run at the same time.
    if (status >> id >> name >> state >> parent && name == "(ELKfw)" && parent == script_->id()) return id;
  }
  return 0;
}
