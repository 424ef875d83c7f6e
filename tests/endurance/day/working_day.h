#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "endurance/day/exchange_peer.h"
#include "endurance/day/troubles.h"
#include "model/records/print_job_record.h"
#include "support/peers/browser.h"
#include "support/test_program.h"

/// A number of the environment, by which the scripts make a long run of a short one.
[[nodiscard]] std::int64_t RunSetting(const char* name, std::int64_t otherwise);

/// An operator's day at the panel: jobs, pauses, cleanings and changes of media, and every few minutes a
/// trouble that comes in the middle of whatever goes on. The seed chooses among them; each is printed with
/// the machine's time. Damage, an error that the trouble does not explain, and a job whose record differs
/// from what the belt did fail the test. What does not come to its end ends the day, by an exception.
class WorkingDay {
 public:
  /// Before the program's start.
  WorkingDay(TestProgram& program, const sim::Build& build, std::uint32_t seed);

  /// From the start-up page to a machine that is ready.
  void Begin();
  /// Those who look on. They are asked whether they still follow, and the browser also takes part.
  void AttachPeer() { peer_.emplace(); }
  void AttachBrowser();
  void Detach();

  /// Each of these ends with the machine ready and capped.
  void Work(std::int64_t ms);
  /// A change of media, and a short job with a pause that this trouble comes into.
  void WorkBriefly(const Trouble& trouble);
  /// A cleaning that this trouble cuts short at some moment of the wiping, and what it takes to cap the heads
  /// again.
  void CleanBriefly(const Trouble& trouble, const std::function<bool()>& moment);
  /// Every kind of work and of trouble once, so that all has been made that is made only once.
  void WarmUp();

  /// How often each thing has happened.
  [[nodiscard]] const std::map<std::string, int>& Tally() const { return tally_; }
  /// Called four times in each second of the machine.
  std::function<void()> onLook;

 private:
  // Thrown by whatever waits: when a trouble is due, and at a box that fails the test and does not end the
  // day.
  struct Interruption {};
  struct Surprise {};
  enum class Course { straight, paused, cleanedInPause, abortedOnPanel, abortedInBrowser };

  // The kinds of work.
  void DoSomething();
  void Print(Course course, int swathes);
  void StartJob(int swathes);
  void Pause(bool cleans);
  void Resume();
  void AwaitEndOfJob();
  void CheckRecord(std::optional<PrintJobRecord::Status> status);
  void Clean(const std::function<void()>& whileWiping = {});
  void ChangeMedia();
  void ThreadRolls();
  /// Makes it if there is none.
  void ChooseProfile(const std::string& name);
  void Feed();
  void EndIdleSpitting();
  void OpenStatusPage();
  void Browse(std::string_view path);

  // Trouble, and the way back.
  void GoThrough(const Trouble& trouble);
  void StandStill(const std::string& release);
  void Recover(bool restarts);
  void CloseBoxes();
  void Restart();
  void ComeToRest();

  // Waiting. Each looks out for damage and for boxes.
  /// False after `limit` ms.
  [[nodiscard]] bool Watch(const std::function<bool()>& done, std::int64_t limit);
  void Await(std::string_view what, const std::function<bool()>& done, std::int64_t limit = 120'000);
  void Wait(std::int64_t ms);
  void AwaitCommand();
  void Look();
  /// Once the control is offered.
  void Tap(int id);

  void Tell(const std::string& what, std::string_view details = "");
  /// The page, the open window and the end of the log.
  [[nodiscard]] std::string Circumstances();
  void GiveUp(std::string_view what);
  void Require(const testing::AssertionResult& result, std::string_view what);
  [[nodiscard]] int Between(int least, int most);

  TestProgram& program_;
  const sim::Family family_;
  const std::vector<Trouble> troubles_;
  std::mt19937 random_;
  const std::int64_t morning_;  ///< ms, as the two below
  std::int64_t nextLook_ = 0;
  std::optional<std::int64_t> nextTrouble_;
  const Trouble* trouble_ = nullptr;  ///< until the machine is back from it
  bool expectsBox_ = false;
  bool wantsRestart_ = false;  ///< a box has offered nothing else

  /// Where the belt stood when the job began that is still to be checked.
  std::optional<double> beltAtJobStart_;
  std::size_t jobsBefore_ = 0;
  std::map<std::string, int> tally_;
  std::optional<ExchangePeer> peer_;
  std::optional<Browser> browser_;
};
