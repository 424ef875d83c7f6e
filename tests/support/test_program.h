#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <type_traits>

#include "pages/kit/control_ids.h"
#include "support/host/reserved_port.h"
#include "support/test_plant.h"

struct StartList;

/// The whole program, as `main` runs it but with its panel in memory, at a simulated machine. It has a thread
/// of its own, and the test is its operator. One in a process.
///
///     TestProgram program(11);                  // or ({11, sim::Variant::big_roll}), or (11, "-no_heads")
///     program.Preset("Options.EnableDryer=0");  // and any file in `folder`
///     ASSERT_TRUE(program.StartAndHome());
///     program.Tap(ID_MEDIA_FEED_FWD);
///     ASSERT_TRUE(program.RunUntil([&] { return program.Value("belt") > 1000; }));
///     program.Do("set media 0");
///     ASSERT_TRUE(program.AwaitBox("Unwinder"));
///     program.Answer("Continue");
///     EXPECT_EQ(program.Text(ID_STATUS), "End of media");
///
/// The machine's time passes while the test's thread waits, also inside what it calls of the program
/// (`CTRL_Execute`), and the panel has its ticks. At the end the program is asked to end; damage, or a window
/// that is still open over the panel, fails the test. So does every error that it has not answered.
class TestProgram final : public TestPlant {
 public:
  /// `switches`: the command line. That of the model, and those that a variant needs, are added.
  explicit TestProgram(const sim::Build& build, std::string_view switches = "-simulator");
  ~TestProgram() override;

  /// Before the start: a line "Group.Key=value" for the parameters' files.
  void Preset(std::string_view line);

  // The run. A failure of these tells the page, the open window and the end of the log.
  /// Returns as soon as there is a panel.
  void Launch();
  /// Launches it, and succeeds when machine control and heads have started.
  [[nodiscard]] testing::AssertionResult Start();
  /// Succeeds when the machine is ready.
  [[nodiscard]] testing::AssertionResult Home();
  [[nodiscard]] testing::AssertionResult StartAndHome();
  /// Until machine control has started; also for a restart that the test has caused.
  [[nodiscard]] testing::AssertionResult AwaitStart();
  /// Both return the exit code: of an end that the test has caused, and of one that the system asks for.
  int AwaitEnd();
  int End();
  [[nodiscard]] bool HasEnded() const { return hasEnded_; }

  // Working the topmost window. Each returns when the panel has done what follows at once: it is idle, has
  // opened a window, or has handed the command to its command thread. A control that is not in sight fails.
  void Press(int id);
  void Release();
  void Tap(int id);
  /// The same without waiting for what follows: for what is touched while the panel waits for the machine.
  void Touch(int id, std::int64_t ms = 0);
  /// The default is long enough for the controls that act after 3 s.
  void Hold(int id, std::int64_t ms = 3100);
  /// Into a keyboard, with Enter.
  void Type(const std::string& line);
  /// Touches the button of a box, or the entry of a list, that reads so.
  void Answer(std::string_view text);
  /// Gives an error's box the mildest answer that it offers. False when that is a restart: then it is closed
  /// without one.
  [[nodiscard]] bool AnswerMildly();
  /// Tap, then Type; Tap, then Answer.
  void Enter(int id, const std::string& line);
  void Choose(int id, std::string_view text);
  /// Closes a keyboard or a list without an answer.
  void Dismiss();
  /// As the machine's keys do it, for commands whose control is not on the page.
  void Give(int command);
  void ShowPage(std::string_view name);
  /// Without an account. It counts for the pages that are displayed from now on.
  void LogIn(int level);
  /// Until the command thread is idle.
  [[nodiscard]] testing::AssertionResult AwaitCommand(std::int64_t limit = 300'000);
  /// Waits until the panel's thread waits for no command any more. UI_IsWaiting can't tell that, because it
  /// is also false for a moment between two waits of the same command.
  [[nodiscard]] testing::AssertionResult AwaitPanel(std::int64_t limit = 10'000);

  // What the operator sees, translated. Controls are those of the topmost window.
  /// Empty while there is none.
  [[nodiscard]] std::string Page();
  /// The caption; of a field its value.
  [[nodiscard]] std::string Text(int id);
  [[nodiscard]] std::string IconOf(int id);
  /// Of its lamp.
  [[nodiscard]] int State(int id);
  [[nodiscard]] bool IsShown(int id);
  [[nodiscard]] bool IsEnabled(int id);
  /// What the window over the panel says: a box's message and then an error's code ("... #66,1"), or the
  /// title of a list or keyboard. None while the panel itself is on top.
  [[nodiscard]] std::optional<std::string> Box();
  /// Until that has `part` in it.
  [[nodiscard]] testing::AssertionResult AwaitBox(std::string_view part, std::int64_t limit = 60'000);
  /// AwaitBox, then Answer.
  void AnswerBox(std::string_view part, std::string_view text);
  [[nodiscard]] testing::AssertionResult AwaitPage(std::string_view name, std::int64_t limit = 60'000);
  /// Writes NAME.png into the folder that the environment's ELKFW_PICTURES names; without that, nothing.
  void TakePicture(std::string_view name);

  /// For all else that belongs to the GUI thread. `work` must not open a window. After the program's end it
  /// is not called, and its result is empty.
  template <class Work, class Result = std::invoke_result_t<Work>>
  Result OnPanel(const Work& work) {
    if constexpr (std::is_void_v<Result>) {
      CallOnPanel(work);
    } else {
      Result result{};
      CallOnPanel([&] { result = work(); });
      return result;
    }
  }

  // The web server, as the account that has all rights. The clock only creeps meanwhile.
  struct Reply {
    int status = 0;
    std::string body;
  };
  Reply Get(std::string_view path);
  Reply Post(std::string_view path, std::string_view form);
  [[nodiscard]] int WebPort() const { return web_.number(); }

 private:
  enum class Waits { included, leftRunning };

  std::string Circumstances() override;
  void KeepUp(bool isLast) override;
  void CallOnPanel(const std::function<void()>& work);
  /// Returns when the panel has served the ticks that are due and all that was posted. A wait of its thread
  /// for the machine is either stepped through, or ends this one.
  void Settle(Waits waits = Waits::included);
  /// One thing that the operator does.
  void Act(const std::function<void()>& action);
  Reply Ask(std::string_view method, std::string_view path, std::string_view form);

  const ReservedPort web_, exchange_;
  const plat::SettingOverride webPort_{"port.80", std::to_string(web_.number())};
  const plat::SettingOverride exchangePort_{"port.51667", std::to_string(exchange_.number())};
  const plat::SettingOverride remotePanelPort_{"port.9201", "0"};
  const std::vector<std::string> arguments_;

  plat::Event termination_{plat::Event::Reset::manual};
  const std::unique_ptr<StartList> program_;
  std::thread thread_;
  std::atomic<bool> hasEnded_ = false;
  int exitCode_ = 0;            ///< once it has ended
  std::int64_t settledAt_ = 0;  ///< ms
  int pressedX_ = 0, pressedY_ = 0;
  sim::Stepper stepper_;
};
