// Every page of the whole program at a homed machine with ten years of records: showing it must take less
// than a frame of the screen (16 ms), and a refresh that changes nothing less than 1 ms, without painting.
// operator_pages_bench [MODEL]

#include <QCoreApplication>
#include <QEvent>
#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

#include "figures.h"
#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "model/records/climate_log.h"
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
  return Quantile(times, 0.5);
}

/// For each figure the page that does worst.
struct Worst {
  void Note(double figure, const TWFpage& page) {
    if (figure > most) *this = {figure, page.Name()};
  }
  double most = 0;
  std::string name;
};

struct Results {
  Worst show, refresh, paints;
};

void Measure(TWFpage* page, Results& results) {
  const double show = MedianMs([=] { ThePanel->DisplayPage(page); });
  if (ThePanel->GetCurrentPage() != page) return;  // it is for another state of the machine
  ThePanel->RefreshPages(true);
  QCoreApplication::sendPostedEvents(&TWFpanel::Instance(), QEvent::UpdateRequest);

  PaintCounter paints;
  const double refresh = MedianMs([] { ThePanel->RefreshPages(true); });
  QCoreApplication::sendPostedEvents(&TWFpanel::Instance(), QEvent::UpdateRequest);
  std::printf("%-28s %8.2f %11.3f %7d\n", page->Name().c_str(), show, refresh, paints.count);
  results.show.Note(show, *page);
  results.refresh.Note(refresh, *page);
  results.paints.Note(paints.count, *page);
}

}  // namespace

int main(int argc, char** argv) {
  TestProgram program(argc > 1 ? std::atoi(argv[1]) : 11);
  if (!WriteTenYearsOfRecords() || !program.StartAndHome()) return 1;
  for (const std::int64_t days : {3650, 0}) AppendEnvLog(plat::now().seconds - days * 24 * 3600, 22, 50);
  TheApp->login.set({.userName = "Anna", .userLevel = levelDeveloper, .loginTime = plat::now().seconds});

  std::printf("%-28s %8s %11s %7s\n", "page", "show ms", "refresh ms", "paints");
  Results results;
  for (TWFpage* page : TWFpage::All()) program.OnPanel([&] { Measure(page, results); });
  Report("showing a page, the slowest", results.show.most, "ms", {Limit::under, 16}, results.show.name);
  Report("an unchanged refresh, the slowest", results.refresh.most, "ms", {Limit::under, 1},
         results.refresh.name);
  Report("  repaints", results.paints.most, "", {Limit::atMost, 0}, results.paints.name);
}
