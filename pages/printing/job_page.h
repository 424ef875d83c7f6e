#pragma once

#include "model/words/job_state.h"
#include "pages/kit/operator_page.h"

/// A page that is shown while the machine prints by itself: pause, play and abort, the job's status, and
/// below them the status pane and the feeding compensation. The main panel fills in name, mode, metres and
/// speed.
class JobPage : public OperatorPage {
 public:
  void Draw(TWFwndApi& window) final;

 protected:
  JobPage(std::string_view name, ControlId pause, ControlId play)
      : OperatorPage(name), pause_(pause), play_(play) {}

  static constexpr std::uint32_t statusLine = UI_SHADOW | UI_LEFT_FIT | UI_FONT_HUGE;
  static constexpr std::uint32_t detailLine = UI_SHADOW | UI_LEFT | UI_FONT_MEDIUM;
  /// The metres, and the speed below them.
  static void AddFigures(PageBuilder& page, double top);

  /// Lights the pause button when `paused`, else the play button.
  void ShowPaused(bool paused);
  /// In the status line, which some states leave as it is.
  void ShowJobState(JobStateCode state);

 private:
  void Declare(PageBuilder& page) final;
  /// The status line and the job's fields, for when the dryer's panel leaves room for them.
  virtual void DeclareJobFields(PageBuilder& page) = 0;

  const ControlId pause_, play_;
};
