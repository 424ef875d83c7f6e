// Does with its own process what its first argument says, and writes what came of it.
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <new>
#include <string>
#include <thread>

#include "platform/clock.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"

/// The program ends when a thread takes memory while its flag is set.
static thread_local bool heap_is_locked = false;

void* operator new(std::size_t size) {
  if (heap_is_locked) plat::exit_now(1);
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}

namespace {

bool is_at_default(int signal) {
  struct sigaction action {};
  sigset_t blocked;
  sigaction(signal, nullptr, &action);
  pthread_sigmask(SIG_SETMASK, nullptr, &blocked);
  return action.sa_handler == SIG_DFL && !sigismember(&blocked, signal);
}

/// The first run leaves much that the second must not find. `how` brings that about.
void restart(void (*how)()) {
  constexpr int left_open = 77;
  constexpr const char* second_run = "PROBE_SECOND_RUN";
  plat::adopt_children();
  const plat::InstanceLock lock;
  if (!std::getenv(second_run)) {
    setenv(second_run, "1", 1);
    dup2(STDERR_FILENO, left_open);
    signal(SIGPIPE, SIG_IGN);
    signal(SIGHUP, SIG_IGN);
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    alarm(3600);
    std::thread([] {
      plat::run_detached({"/bin/sh", "-c", "echo $$ >child; while [ ! -e end ]; do sleep 0.01; done"});
    }).join();
    while (!std::filesystem::exists("child")) plat::sleep_ms(1);
    how();
    std::cout << "not restarted\n";
    return;
  }
  for (const std::string& argument : plat::program_arguments()) std::cout << '[' << argument << ']';
  std::cout << "\nin " << std::filesystem::current_path().string()    //
            << "\nfirst " << lock.is_first()                          //
            << "\nopen " << (fcntl(left_open, F_GETFD) != -1)         //
            << "\nby nohup " << (signal(SIGHUP, SIG_IGN) == SIG_IGN)  //
            << "\ndefault signals " << (is_at_default(SIGPIPE) && is_at_default(SIGTERM) && alarm(0) == 0)
            << std::endl;
  pause();
}

void become_another() {
  const char* const arguments[] = {"probe", "restart", "as another", nullptr};
  heap_is_locked = true;  // as a crash can leave it
  plat::become(arguments);
}

void lock() {
  const plat::InstanceLock lock;
  std::cout << (lock.is_first() ? "first" : "second") << std::endl;
  if (lock.is_first()) pause();
}

void terminate() {
  plat::Event& asked = plat::termination_request();
  // The thread sanitizer loses a signal that comes while it prepares a thread's first wait.
  static_cast<void>(asked.wait(0));
  std::cout << "ready" << std::endl;
  if (asked.wait()) std::cout << " asked" << std::endl;
  plat::exit_now(5);
}

}  // namespace

int main(int, char** arguments) {
  const std::string task = arguments[1];
  if (task == "restart") restart(plat::restart_self);
  if (task == "become another") restart(become_another);
  if (task == "lock") lock();
  if (task == "terminate by nohup") signal(SIGHUP, SIG_IGN);
  if (task.starts_with("terminate")) terminate();
}
