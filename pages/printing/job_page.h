#pragma once

#include "model/words/job_state.h"
#include "pages/kit/operator_page.h"

/// The base of the two pages that show while the machine prints: one for jobs, and one for test prints. It
/// has the buttons "pause", "play" and "abort" and the status of the job. Below them it embeds the status
/// pane, and the strip with the feeding compensation. The main panel fills in the job's name, print mode,
/// printed metres and speed.
class JobPage : public OperatorPage {
 public:
  void Draw(TWFwndApi& window) final;

 protected:
  /// `pause` and `play` are the ids of the page's two buttons. The two pages have different ones, because the
  /// page for test prints answers these buttons itself. For all other jobs the main panel answers them.
  JobPage(std::string_view name, ControlId pause, ControlId play)
      : OperatorPage(name), pause_(pause), play_(play) {}

  // The styles of the status line, and of the smaller lines that tell more about the job.
  static constexpr std::uint32_t statusLine = UI_SHADOW | UI_LEFT_FIT | UI_FONT_HUGE;
  static constexpr std::uint32_t detailLine = UI_SHADOW | UI_LEFT | UI_FONT_MEDIUM;
  /// Declares the field for the printed metres, and below that the field for the speed. `top` is the upper
  /// edge of the first field, in cells.
  static void AddFigures(PageBuilder& page, double top);

  /// Lights the button "pause" when the job is paused, and otherwise the button "play".
  void ShowPaused(bool paused);
  /// Shows the job's state in the status line. In some states the line keeps its text (see JobStateText).
  void ShowJobState(JobStateCode state);

 private:
  void Declare(PageBuilder& page) final;
  /// Declares the status line and the fields that tell of the job. Some dryers are run by another program,
  /// which has a panel of its own. While that panel is shown, it takes the place of these fields, and this
  /// function is not called.
  virtual void DeclareJobFields(PageBuilder& page) = 0;

  const ControlId pause_, play_;
};
