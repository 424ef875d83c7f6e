#include "printing/test_prints.h"

#include <mutex>
#include <string>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/modes.h"
#include "model/app_log.h"
#include "model/words/dryer_panel.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"
#include "platform/threads/thread.h"
#include "printing/job_control.h"
#include "printing/swathe_feed.h"
#include "printing/test_orders.h"

namespace {

constexpr const char* testPrintPage = "TestPrintPage";

/// The page from which the last test print was started, which is shown again after the print. Empty before
/// the first test print.
plat::Guarded<std::string> startPage;

// These threads send the swathes of their job. Each ends with the job.
std::mutex threadsMutex;
plat::Thread testDrawThread, connectionTestThread;

/// Puts the thread `next` into `slot`, and returns the thread that was there before. A caller that drops the
/// returned thread waits for its end.
plat::Thread Exchange(plat::Thread& slot, plat::Thread next) {
  const std::scoped_lock lock(threadsMutex);
  return std::exchange(slot, std::move(next));
}

/// Sends swathes until the job needs no more, and then waits until the job has ended.
void HandOverSwathes(SwatheFeed& feed) {
  while (feed.SendSwathe()) {
  }
  feed.AwaitEnd();
}

/// Notes the page that the panel shows, unless that is the page of the test prints itself.
void RememberPage() {
  const TWFpage* const page = ThePanel ? ThePanel->GetCurrentPage() : nullptr;
  if (page && page->Name() != testPrintPage) startPage.set(page->Name());
}

/// Starts a test print. Returns false when no job can start.
bool StartTestDraw(const PrintOrder& order) {
  if (JobRuns()) return false;  // that job may be pausing, and remote mode would have it go on
  // EndTestDraw does not wait for the thread of the last test print. If the thread still ran then, as in an
  // emergency, it is put away here, which waits for its end.
  if (Exchange(testDrawThread, {}).joinable()) {
    TWFlogger::Printf(MainAppLog(), "TestDrawThreadHandle inconsistente");
  }
  RememberPage();
  CTRL_EnterRemoteMode();
  const std::shared_ptr<SwatheFeed> feed = PRINT_StartJob(order);
  if (!feed) {
    CTRL_EnterLocalMode();
    return false;
  }
  Exchange(testDrawThread, plat::Thread("test draw", plat::Priority::normal, [feed] {
             HandOverSwathes(*feed);
             CurrentJob.testDrawRunning = false;  // PRINT_TestDraw has set this
           }));
  if (ThePanel) ThePanel->ShowPage(testPrintPage);
  return true;
}

/// Ends the test print, as PRINT_TestDraw does with the id `endTestDraw`.
void EndTestDraw() {
  TWFlogger::Printf(MainAppLog(), "TestDraw ended");
  if (JobRuns()) AbortJob();
  // A thread that has not ended stays, because putting it away would mean to wait for it.
  if (!CurrentJob.testDrawRunning) Exchange(testDrawThread, {});
  CTRL_EnterLocalMode();
  DryerPanelShown = false;  // the next page leaves no room for the panel of the dryer's program
  const std::string page = startPage.get();
  if (ThePanel && Plotter.emergencyHalt == 0) ThePanel->ShowPage(page.empty() ? "LocalModePage" : page);
}

}  // namespace

void PRINT_TestDraw(int id) {
  if (id == endTestDraw) return EndTestDraw();
  const std::optional<PrintOrder> order = OrderOfTestPrint(id);
  if (!order) {
    TWFlogger::Printf(MainAppLog(), "TestDraw %d refused: no such test", id);
  } else if (CurrentJob.testDrawRunning.exchange(true)) {  // another test print runs
    TWFlogger::Printf(MainAppLog(), "TestDrawThreadHandle già esistente!");
  } else if (!StartTestDraw(*order)) {
    TWFlogger::Printf(MainAppLog(), "TestDraw %d refused: no job can start", id);
    CurrentJob.testDrawRunning = false;
  }
}

void PRINT_StartHeadsConnectionTest() {
  const std::shared_ptr<SwatheFeed> feed = PRINT_StartJob(OrderOfConnectionTest());
  if (!feed) return;
  // A new job can start only when the last one has ended. So the thread of the last test ends at once, and
  // putting it away takes hardly any time.
  Exchange(connectionTestThread,
           plat::Thread("heads test", plat::Priority::normal, [feed] { HandOverSwathes(*feed); }));
}
