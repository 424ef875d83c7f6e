// What must hold for every page of the start list, on every model.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "frameworklib/core/log/logger.h"
#include "machine/log_channels.h"
#include "model/machine_model.h"
#include "model/words/warnings.h"
#include "pages/chosen_model.h"
#include "pages/frame/menu_pages.h"
#include "pages/pages_fixture.h"
#include "platform/files/files.h"
#include "platform/text.h"

using namespace std::string_literals;

namespace {

class AllPages : public ChosenModel, public PagesTest {
 protected:
  /// Shows each page on a bare machine and on one with all options, to nobody and to a developer.
  void Walk(const std::function<void(TWFpage&)>& check) {
    // Pages are displayed on a panel that is already on show.
    panel.show();
    for (const bool fully : {false, true}) {
      EquipMachine(fully);
      for (const int level : {levelNone, levelDeveloper}) {
        app.login.set({.userName = "Anna", .userLevel = level});
        for (TWFpage* page : TWFpage::All()) {
          // Has to come before the display, because the page is built for the machine as it stands
          // then.
          PrepareMachineFor(*page);
          panel.DisplayPage(page);
          check(*page);
        }
      }
    }
    // Leaves the machine bare again after the fully equipped round.
    EquipMachine(false);
  }
};

// Takes what stands before the first semicolon of a line as its key; a line without one counts
// whole. The keys carry no angle brackets, so they compare directly with what the test cuts out of
// captions.
std::set<std::string> TranslatedKeys() {
  std::set<std::string> keys;
  for (const std::string& line : plat::text_lines(plat::read_file(DATA_FOLDER "/Languages.csv").value())) {
    keys.insert(line.substr(0, line.find(';')));
  }
  return keys;
}

TEST_F(PagesTest, EveryMenuEntryHasItsPage) {
  for (int id = 1; id < catalogue::idEnd; ++id) {
    const char* const page = MenuPage::PageOf(id);
    // A null page is accepted: the entry then names no page. An entry that does name one must find
    // it in the start list.
    EXPECT_TRUE(!page || TWFpage::Find(page)) << page << " is not in the start list";
  }
}

TEST_P(AllPages, LoseNoControlAndLackNoTranslation) {
  const TWFlogger& log = TWFlogger::Instance();
  // Starts behind the lines already logged, so that only those written during the walk count.
  std::uint32_t next = log.LineCount();
  const std::set<std::string> translated = TranslatedKeys();
  // A set, because the walk meets the same page up to four times and a fault should be told once.
  std::set<std::string> faults;

  // With no pages the walk would check nothing and the test would pass.
  ASSERT_FALSE(TWFpage::All().empty());
  Walk([&](TWFpage& page) {
    // The counter lives outside the callback and moves on with each line read, so a line is looked
    // at once, right after the page that caused it.
    for (TWFlogLine line; log.ReadLine(next, line); ++next) {
      if (std::strstr(line.text, TWFpage::skippedControl)) faults.insert(line.text);
    }
    for (const TWFcontrol& control : page.Controls()) {
      const std::string& caption = control.caption;
      // Finds each opening bracket in turn. In "<Ink> <Low>" the first is at 0 and its closing one
      // at 4, which gives the three letters "Ink"; the search then resumes at 1 and finds the
      // second at 6.
      for (std::size_t open = caption.find('<'); open != caption.npos; open = caption.find('<', open + 1)) {
        const std::string key = caption.substr(open + 1, caption.find('>', open) - open - 1);
        if (!translated.contains(key)) faults.insert(page.Name() + ": no translation of <" + key + ">");
      }
    }
  });
  for (const std::string& fault : faults) ADD_FAILURE() << fault;
}

/// All that a page could change: what the parameters hold, the machine's words, and the lines of its log.
std::map<std::string, std::string> StateOfMachine() {
  std::map<std::string, std::string> state;
  for (const TWFparm* parm : TWFparm::All()) {
    state["parameter " + std::to_string(parm->id()) + ' ' + parm->name()] = parm->Format(TWFparm::forFile);
  }
  // Copies the raw memory of a word or structure, so a change in any member shows without the
  // members being named here.
  const auto bytes = [](const auto& words) {
    return std::string(reinterpret_cast<const char*>(&words), sizeof words);
  };
  state["words of the machine"] = bytes(Plotter);
  state["words of the job"] = bytes(CurrentJob);
  state["modes"] = bytes(RemoteMode) + bytes(PowerOffAllowed) + bytes(PowerOffRequest) + bytes(MachineState);
  state["warnings"] = bytes(MachineWarnings) + bytes(IgnoredWarnings);
  const TWFlogger& log = TWFlogger::Instance();
  TWFlogLine line;
  for (std::uint32_t i = 0; i < log.LineCount(); ++i) {
    // Only the control channel counts; lines of other channels may come and go without being taken
    // for a command.
    if (log.ReadLine(i, line) && line.channel == ControlLog()) state["commands"] += line.text + "\n"s;
  }
  return state;
}

TEST_P(AllPages, ChangeNothingWhileTheyAreBuiltAndRefreshedOutOfSight) {
  Show("GeneralSettings");  // a page that leaves the machine alone
  struct Case {
    bool fully, prints;
  };
  // Three rounds: a bare machine and a full one with a test draw running, then a full one without.
  for (const auto& [fully, prints] : {Case{false, true}, Case{true, true}, Case{true, false}}) {
    EquipMachine(fully);
    // Each page of a job would find something to end, and each that watches a warning one to take back.
    RemoteMode = true;
    CurrentJob.testDrawRunning = prints;
    PowerOffAllowed = 1;
    BlockingWarnings = MachineWarnings = ~0U;
    // Lets the effects of the new state settle before the snapshot, so that they are not blamed on
    // the pages.
    Pass(1000);
    panel.hasWebClient = false;
    const auto before = StateOfMachine();
    // Turned on only after the snapshot, so that whatever the refresh does with a web client
    // present falls between the two states compared.
    panel.hasWebClient = true;
    panel.RefreshAllPages(-1);
    Pass(1000);
    for (const auto& [what, value] : StateOfMachine()) {
      // An entry may be new. "commands", for instance, exists only once a control line has been
      // logged; a first command sent by a page is then compared with the empty string and fails.
      const auto old = before.find(what);
      EXPECT_EQ(value, old != before.end() ? old->second : "") << what;
    }
  }
  RemoteMode = CurrentJob.testDrawRunning = false;
  EquipMachine(false);
}

// One run for each row of the model table. The parameter is the row's index, which ChosenModel
// casts to the model.
INSTANTIATE_TEST_SUITE_P(Model, AllPages, testing::Range(0, static_cast<int>(std::size(modelRows))));

}  // namespace
