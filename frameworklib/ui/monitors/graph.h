#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/ui/monitors/chart.h"
#include "frameworklib/ui/monitors/recorder.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// A chart recorder for up to eight words of the machine, such as speeds. While its window is open, a thread
/// of the graph's own can record the words every 1 to 100 ms. The operator starts and stops the recording
/// with the button "RUN". The records stay when the window is closed.
class TWFgraph final : public TWFchart {
 public:
  TWFgraph();
  ~TWFgraph() override;

  // AddTrace and RemoveTraces are for any thread but that of the automation cycle.
  /// Adds a word to those that the graph shows. If neither limit is negative, the curve stands at 0 percent
  /// when the word has the value `minimum`, and at 100 percent when it has the value `maximum`.
  /// TWFrecorder::AddTrace tells how negative limits count, and when no word is added. With `onRequest` the
  /// word is not recorded, and the legend shows only its present value. The word must live until RemoveTraces
  /// has removed it. A null name removes all traces, as RemoveTraces does.
  void AddTrace(const char* name, const TWFrecorder::Word* data, int minimum, int maximum,
                bool onRequest = false);
  /// Removes all traces with their records. To be called before the words of the traces are freed.
  void RemoveTraces() { recorder_.RemoveTraces(); }

  // The functions below are for the GUI thread.
  /// Opens the window with its corner at this place of the screen. Does nothing while the window is open.
  void Open(int x, int y);
  void Close() override;
  /// Returns the value that the selected trace has at the place of the last click. The value counts from the
  /// trace's minimum, and is not exact (see TWFrecorder::Recording::ValueAt). Returns nothing when no trace
  /// is selected or no record lies at that place. Also returns nothing while the graph records, and while it
  /// draws the records at their times ("T/S").
  [[nodiscard]] std::optional<std::int64_t> ReadOut() const;

  /// Records the present values once. Does nothing while the recording is stopped. This function is called by
  /// the sampling thread, and not by the GUI thread.
  void Sample() override;

 private:
  /// Calls Sample once in each period until the window is closed.
  void SamplingThread();

  void Update() override { shown_ = recorder_.Copy(); }
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  /// Draws the records side by side, one pixel for each, whatever time has passed between them.
  void DrawBySamples(TWFdc& dc);
  /// Draws each record at the time at which it was taken. The newest record stands at the right edge of the
  /// plot.
  void DrawByTime(TWFdc& dc);
  /// Draws upright lines that show how long a second is. `now` is the time of the newest record, in ms.
  void DrawSecondLines(TWFdc& dc, std::int64_t now);
  /// Draws the curves of all visible traces. `columns` has the x of each record in the plot, from the newest
  /// back.
  void DrawTraces(TWFdc& dc, const std::vector<int>& columns);
  /// Answers a click on the legend, which can show, hide or select a trace, or start and stop the recording.
  /// A click into the plot tells where ReadOut reads a value.
  void OnClick(bool withControlKey, TWFpoint point) override;
  void OnTitleButton(int index) override;

  TWFrecorder recorder_;
  TWFrecorder::Recording shown_;  ///< what the window shows, as it was at the last refresh
  /// The states of three title buttons. "T/S" draws the records at their times. "Grid" adds lines for the
  /// tenths of a second, and "Zx2" makes the time scale twice as wide.
  bool timeScale_ = true, grid_ = false, doubleWidth_ = false;
  std::optional<int> selected_;  ///< the trace whose value ReadOut returns
  TWFpoint cursor_;              ///< the place of the last click in the window

  plat::Event stop_{plat::Event::Reset::manual};  ///< ends the sampling thread
  plat::Thread thread_;
};

/// The program's graph. The machine's configuration adds its traces, and a service page opens the window.
extern TWFgraph TheGraph;
