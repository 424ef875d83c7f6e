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

plat::Guarded<std::string> startPage;  ///< empty before the first test print

// Each of these threads ends with its job.
std::mutex threadsMutex;
plat::Thread testDrawThread, connectionTestThread;

/// Puts `next` into the slot, and returns the thread that was there.
plat::Thread Exchange(plat::Thread& slot, plat::Thread next) {
  const std::scoped_lock lock(threadsMutex);
  return std::exchange(slot, std::move(next));
}

void HandOverSwathes(SwatheFeed& feed) {
  while (feed.SendSwathe()) {
  }
  feed.AwaitEnd();
}

void RememberPage() {
  const TWFpage* const page = ThePanel ? ThePanel->GetCurrentPage() : nullptr;
  if (page && page->Name() != testPrintPage) startPage.set(page->Name());
}

/// False when job control does not take the order.
bool StartTestDraw(const PrintOrder& order) {
  if (JobRuns()) return false;  // remote mode would resume that job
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
             CurrentJob.testDrawRunning = false;
           }));
  if (ThePanel) ThePanel->ShowPage(testPrintPage);
  return true;
}

void EndTestDraw() {
  TWFlogger::Printf(MainAppLog(), "TestDraw ended");
  if (JobRuns()) AbortJob();
  if (!CurrentJob.testDrawRunning) Exchange(testDrawThread, {});
  CTRL_EnterLocalMode();
  DryerPanelShown = false;
  const std::string page = startPage.get();
  if (ThePanel && Plotter.emergencyHalt == 0) ThePanel->ShowPage(page.empty() ? "LocalModePage" : page);
}

}  // namespace

void PRINT_TestDraw(int id) {
  if (id == endTestDraw) return EndTestDraw();
  const std::optional<PrintOrder> order = OrderOfTestPrint(id);
  if (!order) {
    TWFlogger::Printf(MainAppLog(), "TestDraw %d refused: no such test", id);
  } else if (CurrentJob.testDrawRunning.exchange(true)) {
    TWFlogger::Printf(MainAppLog(), "TestDrawThreadHandle già esistente!");
  } else if (!StartTestDraw(*order)) {
    TWFlogger::Printf(MainAppLog(), "TestDraw %d refused: no job can start", id);
    CurrentJob.testDrawRunning = false;
  }
}

void PRINT_StartHeadsConnectionTest() {
  const std::shared_ptr<SwatheFeed> feed = PRINT_StartJob(OrderOfConnectionTest());
  if (!feed) return;
  Exchange(connectionTestThread,
           plat::Thread("heads test", plat::Priority::normal, [feed] { HandOverSwathes(*feed); }));
}
