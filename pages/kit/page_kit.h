#pragma once

#include <fmt/core.h>

#include <cstddef>
#include <cstdint>
#include <span>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"

// What operator pages are written with. A page is a few constant tables, with one row for each control,
// command and read-out, and the operations below walk them. All on the GUI thread, but for commands that take
// time.

/// One control id, or a run of them: one for each colour, valve, head ...
struct PageIds {
  constexpr PageIds(int id) : first(id), last(id) {}
  constexpr PageIds(int first, int last) : first(first), last(last) {}
  int first, last;
};

// Controls.

/// In cells of the panel's grid, from its top left corner. A size of 0 is that of the text or picture.
struct PagePlace {
  double x = 0, y = 0, width = 0, height = 0;
};
/// As x: where the control before ends; as y: below it.
inline constexpr double afterLast = -1;
constexpr double Pixels(int pixels) {
  return 4096 + pixels;
}

/// What a control shows: a text, a picture, or both.
struct PageFace {
  constexpr PageFace(const char* caption, const char* icon = "") : caption(caption), icon(icon) {}
  const char* caption;
  const char* icon;
};
constexpr PageFace Icon(const char* name) {
  return {"", name};
}

/// How often a control repeats, and how far apart.
struct PageRun {
  int (*count)() = nullptr;  ///< null: once
  double stepX = 0, stepY = 0;
};

/// The colours of the lamp on a button: on while the control's state is not 0.
enum PageLamp : std::uint32_t { lampGreen = 1, lampRed, lampYellow, lampBlue, lampGrey };

/// As the condition of a row.
inline constexpr std::nullptr_t always = nullptr;

struct PageControl {
  int id;
  const char* name;  ///< found by it in layout files
  PageFace face;     ///< of a run: one caption for all, or one for each, parted by '|'
  std::uint32_t style;
  PagePlace place;
  bool (*when)() = always;
  PageRun run = {};
  PageRun rows = {};  ///< of the whole run, as heads stand on the carriage; ids are `headColumns` apart
};
inline constexpr int headColumns = 8;

/// Declares the controls of a table whose condition holds, `down` cells below their places.
void DeclareTable(TWFpage& target, std::span<const PageControl> table, double down = 0);

// Commands.

template <class Page>
struct PageCall {
  Page& page;
  int which;     ///< of a run of ids, from 0
  bool pressed;  ///< of a held row: false when its button was released
};

template <class Page>
struct PageCommand {
  PageIds ids;
  TWFwork work;
  void (*run)(const PageCall<Page>& call);
};

/// Carries out the command if the table has it; for TWFpage::OnCommand. An id may have a row of each kind:
/// the one that runs at once then decides whether it hands the command to the command thread.
template <class Page>
bool RunCommand(Page& page, const auto& table, const TWFcommand& command) {
  for (const PageCommand<Page>& row : table) {
    if (command.id < row.ids.first || command.id > row.ids.last) continue;
    const auto run = [&] {
      row.run({page, command.id - row.ids.first, command.IsPress()});
      return true;
    };
    if (!UI_CarryOut(command, row.work, run)) continue;
    SSE_NotifyChannel(sseParameters);
    return true;
  }
  return false;
}

// Read-outs, for TWFpage::Refresh.

/// A control whose state is a status of the machine. A run of controls shows as many statuses.
struct PageStatus {
  PageIds ids;
  int code;
};
void ShowStatus(TWFpage& page, std::span<const PageStatus> table, int (*status)(int code));

/// A control that shows a value of the machine.
struct PageReadOut {
  PageIds ids;
  double (*value)(int which);              ///< of a run of ids, from 0
  fmt::format_string<double> format = "";  ///< empty: the value is the control's state
};
void ShowReadOuts(TWFpage& page, std::span<const PageReadOut> table);
