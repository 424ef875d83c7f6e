// The field simulator. It plays all devices of a machine, so that the program can run on a computer to which
// no machine is connected.

#include <fmt/format.h>

#include <cstdio>
#include <deque>
#include <iostream>
#include <optional>
#include <string>
#include <vector>

#include "platform/processes/program.h"
#include "platform/settings.h"
#include "simulation/machines/machine.h"
#include "simulation/machines/start_files.h"

namespace {

/// The model that is played when the command line names none: the VX4evo'17, by its index in sim::models.
constexpr int usual_model = 11;
/// Milliseconds between two looks for new damage.
constexpr int damage_period_ms = 200;

/// Prints how to start the simulator. Returns the exit code for a wrong call.
int tell_usage() {
  fmt::print(
      stderr,
      "field-simulator [MODEL]          plays that machine, and obeys the lines that are typed\n"
      "field-simulator prepare [MODEL]  writes those of the program's start files that this folder lacks\n"
      "MODEL is one of these numbers, {} when it is left out:\n",
      usual_model);
  for (std::size_t i = 0; i < sim::models.size(); ++i)
    fmt::print(stderr, "{:>4}  {}\n", i, sim::models[i].name);
  return 2;
}

/// Returns the index of the model that the arguments name, or the usual model when there are no arguments.
/// Returns nothing when they are anything else than one known index.
std::optional<int> model_of(const std::vector<std::string>& arguments) {
  if (arguments.empty()) return usual_model;
  for (int model = 0; model < std::ssize(sim::models); ++model) {
    if (arguments == std::vector{std::to_string(model)}) return model;
  }
  return std::nullopt;
}

/// Prints the text without delay, because scripts/simulate waits for the first line through a pipe.
void say(const std::string& text) {
  std::fputs(text.c_str(), stdout);
  std::fflush(stdout);
}

/// Writes the start files that the working folder lacks. Returns the exit code.
int prepare(const sim::Build& build) {
  if (sim::prepare(build)) return 0;
  fmt::print(stderr, "The start files cannot be written into this folder.\n");
  return 1;
}

/// Plays the machine until the process is asked to end. Meanwhile carries out the commands that are typed
/// into the terminal, and prints what would have damaged a real machine. Returns only when the machine cannot
/// be switched on, and then gives the exit code.
int play(const sim::Build& build) {
  // From this call on, a signal that asks the process to end only sets this event. The call has to come
  // before other threads start.
  plat::Event& termination = plat::termination_request();
  // The simulated devices take their addresses and ports from the host settings. Settings that are missing
  // get the values of the start file "host.conf", so that the program finds the devices.
  std::deque<plat::SettingOverride> settings;
  for (const auto& [name, value] : sim::host_settings) {
    if (plat::setting(name).empty()) settings.emplace_back(name, value);
  }

  sim::Machine machine(build);
  if (const std::string complaint = machine.power_on(); !complaint.empty()) {
    // The complaint names what cannot be had, such as a port. Another simulated machine may be using it.
    fmt::print(stderr, "{} Only one simulated machine can be on at a time.\n", complaint);
    return 1;
  }
  say(fmt::format("The simulated {} is on. Type \"show\", or \"help\" for what can go wrong.\n",
                  build.name()));
  plat::Thread::start_detached("typed lines", plat::Priority::normal, [&machine] {
    for (std::string line; std::getline(std::cin, line);) {
      if (!line.empty()) say(machine.command(line).text);
    }
  });

  // The list of damage only grows. `told` counts the entries that are printed already.
  for (std::size_t told = 0; !termination.wait(damage_period_ms);) {
    for (const std::vector<std::string> damage = machine.damage(); told < damage.size(); ++told) {
      say("damage: " + damage[told] + '\n');
    }
  }
  // The thread for typed lines may still use the machine, and nothing can wake it while it waits for a line.
  // So the process ends at once, without destroying the machine.
  plat::exit_now(0);
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  const bool prepares = !arguments.empty() && arguments.front() == "prepare";
  if (prepares) arguments.erase(arguments.begin());
  const std::optional<int> model = model_of(arguments);
  if (!model) return tell_usage();
  // The model's index becomes a sim::Build without special equipment.
  return prepares ? prepare(*model) : play(*model);
}
