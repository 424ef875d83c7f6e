// Crashes in the way that its argument names, with its log in the working folder.
#include <cxxabi.h>
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <span>
#include <stdexcept>
#include <string>

#include "frameworklib/core/crash.h"
#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"
#include "platform/processes/module.h"
#include "platform/threads/thread.h"

// What is done here on purpose is just what the sanitizers would stop.
#define FAULTY [[gnu::noinline, gnu::no_sanitize("address,undefined,thread")]]

namespace {

int* volatile nowhere = nullptr;
void (*volatile noFunction)() = nullptr;
volatile int zero = 0;

FAULTY void writeToNull() {
  *nowhere = 1;
}

FAULTY void readFromNull() {
  zero = *nowhere;
}

FAULTY void callNull() {
  noFunction();
  zero = 0;
}

FAULTY void divideByZero() {
  zero = 7 / zero;
}

FAULTY int recurse(int depth) {
  volatile char room[100];
  room[0] = static_cast<char>(depth);
  return depth < 0 ? 0 : recurse(depth + 1) + room[0];
}

FAULTY void giveUp() {
  std::abort();
}

FAULTY void throwToNobody() {
  throw std::runtime_error("no ink");
}

/// What the compiler puts in place of a function that a class leaves to its heirs.
FAULTY void callPureVirtual() {
  abi::__cxa_pure_virtual();
}

void onThread(void (*body)()) {
  plat::Thread("Faulty", plat::Priority::normal, body).join();
}

/// A signal from outside meets it anywhere in the logger, most of the time with the lock of the files.
void logWithoutEnd() {
  for (int i = 0;; ++i) {
    TWFlogger::Printf(0, "line %d", i);
    TWFlogger::Instance().Flush();
  }
}

void stopWhileLogging() {
  static std::atomic<pthread_t> writer = 0;
  const plat::Thread thread("Writer", plat::Priority::normal, [] {
    writer = pthread_self();
    logWithoutEnd();
  });
  while (TWFlogger::Instance().LineCount() < 1000) plat::sleep_ms(1);
  pthread_kill(writer, SIGSEGV);
}

/// Others go on, and faster than any disk.
void writeToNullWhileOthersLog() {
  for (int i = 0; i < 3; ++i)
    plat::Thread::start_detached("Writer", plat::Priority::normal, [] {
      while (true) TWFlogger::Printf(0, "line");
    });
  while (TWFlogger::Instance().LineCount() < 100'000) plat::sleep_ms(1);
  writeToNull();
}

void useUpDescriptors() {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = 64;
  setrlimit(RLIMIT_NOFILE, &limit);
  while (dup(0) >= 0) {
  }
  giveUp();
}

/// From now on neither memory nor a thread can be had.
void useUpMemory() {
  const rlimit none{};
  setrlimit(RLIMIT_AS, &none);
  for (std::size_t size = 1 << 20; size > 0; size /= 2) {
    while (std::malloc(size) != nullptr) {
    }
  }
  throwToNobody();
}

int screen = -1;

void toLocalMode() {
  TWFlogger::Printf(0, "local mode");
}

/// Writes without taking memory. The file is open already, as there may be no descriptor left either.
void saveScreen(std::span<const char* const> lines) {
  for (const char* const line : lines) dprintf(screen, "%s\n", line);
}

const std::map<std::string, void (*)()> faults = {
    {"write", writeToNull},
    {"read", readFromNull},
    {"call", callNull},
    {"divide", divideByZero},
    {"overflow", [] { recurse(0); }},
    {"overflow of a thread", [] { onThread([] { recurse(0); }); }},
    {"abort", giveUp},
    {"exception", [] { onThread(throwToNobody); }},
    {"pure virtual", callPureVirtual},
    {"logging", stopWhileLogging},
    {"write while others log", writeToNullWhileOthersLog},
    {"loading a library", [] { (void)plat::Module::open("faulty_module.so"); }},
    {"no descriptors", useUpDescriptors},
    {"no memory", useUpMemory},
    {"faulty report",
     [] {
       CRASH_Install(true, readFromNull);
       CRASH_SetScreen([](std::span<const char* const>) { giveUp(); });
       writeToNull();
     }},
};

}  // namespace

int main(int, char** arguments) {
  CRASH_Install(true, toLocalMode);
  CRASH_SetScreen(saveScreen);
  screen = open("screen.txt", O_CREAT | O_WRONLY, 0600);
  TWFlogger::Instance().OpenLogFile(false);
  faults.at(arguments[1])();
}
