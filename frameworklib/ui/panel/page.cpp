#include "frameworklib/ui/panel/page.h"

#include <fmt/format.h>

#include <algorithm>
#include <bitset>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

/// All registered pages. The list is constant-initialised, so that a page may be made before anything else of
/// the program exists.
constinit std::vector<TWFpage*> pages;

/// Returns the name of the control number `i`, counted from 0, of a run of controls: "NAME", "NAME+1" and so
/// on.
std::string NameInRun(std::string_view name, int i) {
  return i == 0 ? std::string(name) : fmt::format("{}+{}", name, i);
}

/// Returns the parts of a caption that '|' separates.
std::vector<std::string> SplitCaption(std::string_view caption) {
  std::vector<std::string> parts;
  for (;;) {
    const std::size_t end = caption.find('|');
    parts.emplace_back(caption.substr(0, end));
    if (end == std::string_view::npos) return parts;
    caption.remove_prefix(end + 1);
  }
}

/// Returns how many controls a constant table makes, including those of the tables in it.
std::size_t CountControls(std::span<const TWFdeclaration> declarations) {
  std::size_t count = 0;
  for (const TWFdeclaration& one : declarations) {
    count +=
        one.include.empty() ? static_cast<std::size_t>(std::max(one.count, 0)) : CountControls(one.include);
  }
  return count;
}

}  // namespace

TWFpage::TWFpage(std::string_view name, std::span<const TWFdeclaration> declarations)
    : name_(name), declarations_(declarations) {
  pages.push_back(this);
}

TWFpage::~TWFpage() {
  std::erase(pages, this);
}

const std::vector<TWFpage*>& TWFpage::All() {
  return pages;
}

TWFpage* TWFpage::Find(std::string_view name) {
  const auto found = std::ranges::find(pages, name, [](const TWFpage* page) { return page->Name(); });
  return found == pages.end() ? nullptr : *found;
}

void TWFpage::Draw(TWFwndApi& window) {
  // Null stands for the skin's background, and four zeros for the whole window.
  window.SetBackground(nullptr);
  window.RestoreBackground(0, 0, 0, 0);
}

TWFwnd& TWFpage::OwnerOrPanel() const {
  TWFwnd* const window = owner;
  return window ? *window : TWFpanel::Instance();
}

TWFwndApi& TWFpage::Window() const {
  return OwnerOrPanel();
}

bool TWFpage::IsShown() const {
  return OwnerOrPanel().Shows(*this);
}

TWFwidget& TWFpage::GetWidget(int id) {
  return OwnerOrPanel().WidgetOf(*this, id);
}

// Constant tables.

void TWFpage::BuildControlTable() {
  if (controls_.empty()) ExpandDeclarations(declarations_, 0, 0);
}

void TWFpage::AppendDeclarations(std::span<const TWFdeclaration> declarations) {
  // The class is named, so that this makes the controls of the constant table (`declarations_`) even if a
  // subclass has a BuildControlTable of its own. The call does nothing when the page has controls already.
  TWFpage::BuildControlTable();
  // A page that had controls already can have some that an earlier call of AppendDeclarations has appended.
  // These follow the controls of the constant table, and are dropped.
  controls_.resize(std::min(controls_.size(), CountControls(declarations_)));
  ExpandDeclarations(declarations, 0, 0);
}

void TWFpage::ExpandDeclarations(std::span<const TWFdeclaration> declarations, double offsetX,
                                 double offsetY) {
  for (const TWFdeclaration& one : declarations) {
    if (!one.include.empty()) {
      // This row stands for another table, and its id names the control to be shown selected. The row's place
      // is counted from the page's corner, even if this table is itself included. So the offsets of this
      // table are not added.
      presetId = one.id;
      ExpandDeclarations(one.include, one.x, one.y);
      continue;
    }
    const std::string_view caption = one.caption;
    // The row stands for a run of `count` controls, which look alike and have consecutive ids. All of them
    // have the same caption, unless '|' separates several captions. When there are fewer captions than
    // controls, the last controls have none.
    const bool split = one.count > 1 && caption.find('|') != std::string_view::npos;
    const std::vector<std::string> parts = split ? SplitCaption(caption) : std::vector<std::string>{};
    for (int i = 0; i < one.count; ++i) {
      TWFcontrol control{.id = one.id + i,
                         .style = one.style,
                         .x = one.x + i * one.stepX + offsetX,
                         .y = one.y + i * one.stepY + offsetY,
                         .width = one.width,
                         .height = one.height,
                         .icon = one.icon,
                         .name = NameInRun(one.name, i),
                         .caption = std::string(caption),
                         .ownerPage = this};
      const auto part = static_cast<std::size_t>(i);
      if (split) control.caption = part < parts.size() ? parts[part] : std::string();
      controls_.push_back(std::move(control));
    }
  }
}

// Declaring by calls.

std::string TWFpage::WithId(std::string_view name, int id) {
  return fmt::format("{} ({})", name, id);
}

void TWFpage::ClearControls() {
  controls_.clear();
  right_ = bottom_ = 0;
}

void TWFpage::AddControls(const TWFcontrolRun& run) {
  const std::size_t first = controls_.size();
  AddControlsCopy(run);
  for (TWFcontrol& control : std::span(controls_).subspan(first)) {
    control.name = WithId(control.name, control.id);
  }
}

void TWFpage::AddControlsCopy(const TWFcontrolRun& run) {
  for (int i = 0; i < run.count; ++i) {
    // A control that an embedded page declares into this page still belongs to the embedded page.
    TWFcontrol control{.id = run.id + i,
                       .style = run.style,
                       .x = run.x + i * run.stepX,
                       .y = run.y + i * run.stepY,
                       .width = run.width,
                       .height = run.height,
                       .icon = std::string(run.icon),
                       .name = NameInRun(run.name, i),
                       .ownerPage = declaringPage_ ? declaringPage_ : this};
    const auto own = static_cast<std::size_t>(i);
    // A control without a caption of its own gets the first caption.
    if (!run.captions.empty()) control.caption = run.captions[own < run.captions.size() ? own : 0];
    // `right_` and `bottom_` tell how far the page's controls reach. The keyboard, or a frame over the panel,
    // can take its size from them.
    right_ = std::max(right_, control.x + run.width);
    bottom_ = std::max(bottom_, control.y + run.height);
    controls_.push_back(std::move(control));
  }
}

TWFpage* TWFpage::EmbedPage(std::string_view name, int preset) {
  // Pages that are built out of sight embed no other pages, because every page is then built by itself.
  if (TWFpanel::Instance().WorksOutOfSight()) return nullptr;
  TWFpage* const page = Find(name);
  if (!page) return nullptr;

  // The embedded page declares its controls into this page. They still belong to the embedded page, because
  // AddControls makes `declaringPage_` their owner.
  TWFwnd* const window = owner;
  page->owner = window;
  // An embedded page may embed a further page here. After that, `declaringPage_` is the outer page again.
  TWFpage* const outer = std::exchange(declaringPage_, page);
  page->DeclareControls(/*target=*/*this, /*outOfSight=*/false);
  declaringPage_ = outer;
  presetId = preset;
  // From now on the window also offers commands to the embedded page, and refreshes it.
  if (window) window->PushPage(*page);
  return page;
}

bool TWFpage::HasControl(int id) const {
  return std::ranges::find(controls_, id, &TWFcontrol::id) != controls_.end();
}

bool TWFpage::SetControlName(int id, std::string_view name) {
  const auto control = std::ranges::find(controls_, id, &TWFcontrol::id);
  if (control == controls_.end()) return false;
  control->name = name;
  return true;
}

bool TWFpage::SetControlNames(std::initializer_list<std::pair<int, std::string_view>> names) {
  bool found = true;
  for (const auto& [id, name] : names) found = SetControlName(id, name) && found;
  return found;
}

void TWFpage::SkipUnusableControls() {
  std::bitset<TWFpanel::widgetCount> taken;
  std::erase_if(controls_, [&](const TWFcontrol& control) {
    // A frame around a group of controls has no widget, so its id does not matter.
    if (control.IsGroupFrame()) return false;
    const bool inRange = TWFpanel::IsControlId(control.id);
    const auto place = static_cast<std::size_t>(control.id);
    if (inRange && !taken[place]) {
      taken[place] = true;
      return false;
    }
    TWFlogger::Printf(0, "%s: '%s' of page '%s', id %d is %s", skippedControl, control.name.c_str(),
                      name_.c_str(), control.id, inRange ? "declared twice" : "out of range");
    return true;
  });
}
