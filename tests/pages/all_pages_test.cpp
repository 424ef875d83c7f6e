// What must hold for every page of the start list, on every model.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <set>
#include <string>

#include "frameworklib/core/log/logger.h"
#include "model/machine_model.h"
#include "pages/chosen_model.h"
#include "pages/pages_fixture.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace {

class AllPages : public ChosenModel, public PagesTest {
 protected:
  /// Shows each page on a bare machine and on one with all options, to nobody and to a developer.
  void Walk(const std::function<void(TWFpage&)>& check) {
    panel.show();
    for (const bool fully : {false, true}) {
      EquipMachine(fully);
      for (const int level : {levelNone, levelDeveloper}) {
        app.login.set({.userName = "Anna", .userLevel = level});
        for (TWFpage* page : TWFpage::All()) {
          PrepareMachineFor(*page);
          panel.DisplayPage(page);
          check(*page);
        }
      }
    }
    EquipMachine(false);
  }
};

std::set<std::string> TranslatedKeys() {
  std::set<std::string> keys;
  for (const std::string& line : plat::text_lines(plat::read_file(DATA_FOLDER "/Languages.csv").value())) {
    keys.insert(line.substr(0, line.find(';')));
  }
  return keys;
}

TEST_P(AllPages, LoseNoControlAndLackNoTranslation) {
  const TWFlogger& log = TWFlogger::Instance();
  std::uint32_t next = log.LineCount();
  const std::set<std::string> translated = TranslatedKeys();
  std::set<std::string> faults;

  ASSERT_FALSE(TWFpage::All().empty());
  Walk([&](TWFpage& page) {
    for (TWFlogLine line; log.ReadLine(next, line); ++next) {
      if (std::strstr(line.text, TWFpage::skippedControl)) faults.insert(line.text);
    }
    for (const TWFcontrol& control : page.Controls()) {
      const std::string& caption = control.caption;
      for (std::size_t open = caption.find('<'); open != caption.npos; open = caption.find('<', open + 1)) {
        const std::string key = caption.substr(open + 1, caption.find('>', open) - open - 1);
        if (!translated.contains(key)) faults.insert(page.Name() + ": no translation of <" + key + ">");
      }
    }
  });
  for (const std::string& fault : faults) ADD_FAILURE() << fault;
}

INSTANTIATE_TEST_SUITE_P(Model, AllPages, testing::Range(0, static_cast<int>(std::size(modelRows))));

}  // namespace
