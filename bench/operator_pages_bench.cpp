// Every page of the whole program at a homed machine with ten years of records: showing it must take less
// than a frame of the screen (16 ms), and a refresh that changes nothing less than 1 ms, without painting.
// operator_pages_bench [MODEL]

#include <QCoreApplication>
#include <QEvent>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "model/climate_log.h"
#include "support/test_program.h"
#include "ten_years.h"

namespace {

class PaintCounter : public QObject {
 public:
  PaintCounter() { TWFpanel::Instance().installEventFilter(this); }
  bool eventFilter(QObject* /*watched*/, QEvent* event) override {
    count += event->type() == QEvent::Paint;
    return false;
  }

  int count = 0;
};

double MedianMs(const auto& work) {
  std::vector<double> times(15);
  for (double& time : times) {
    const auto start = std::chrono::steady_clock::now();
    work();
    time = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
  }
  std::ranges::sort(times);
  return times[times.size() / 2];
}

void Measure(TWFpage* page) {
  const double show = MedianMs([=] { ThePanel->DisplayPage(page); });
  if (ThePanel->GetCurrentPage() != page) return;  // it is for another state of the machine
  ThePanel->RefreshPages(true);
  QCoreApplication::sendPostedEvents(&TWFpanel::Instance(), QEvent::UpdateRequest);

  PaintCounter paints;
  const double refresh = MedianMs([] { ThePanel->RefreshPages(true); });
  QCoreApplication::sendPostedEvents(&TWFpanel::Instance(), QEvent::UpdateRequest);
  std::printf("%-28s %8.2f %11.3f %7d\n", page->Name().c_str(), show, refresh, paints.count);
}

}  // namespace

int main(int argc, char** argv) {
  TestProgram program(argc > 1 ? std::atoi(argv[1]) : 11);
  if (!WriteTenYearsOfRecords() || !program.StartAndHome()) return 1;
  for (const std::int64_t days : {3650, 0}) AppendEnvLog(plat::now().seconds - days * 24 * 3600, 22, 50);
  TheApp->login.set({.userName = "Anna", .userLevel = levelDeveloper, .loginTime = plat::now().seconds});

  std::printf("%-28s %8s %11s %7s\n", "page", "show ms", "refresh ms", "paints");
  for (TWFpage* page : TWFpage::All()) program.OnPanel([=] { Measure(page); });
}
