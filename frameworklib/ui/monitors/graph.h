#pragma once

#include <cstdint>
#include <optional>

#include "frameworklib/ui/monitors/chart.h"
#include "frameworklib/ui/monitors/recorder.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// A chart recorder for up to eight words of the machine. While its window is open and runs, a thread of its
/// own samples them every 1 to 100 ms.
class TWFgraph final : public TWFchart {
 public:
  TWFgraph();
  ~TWFgraph() override;

  // Any thread but the automation cycle.
  /// The word is read until the traces are removed. A name that is there already and a ninth trace are
  /// ignored; a null name removes all traces. `onRequest`: its value is shown, but not sampled.
  void AddTrace(const char* name, const TWFrecorder::Word* data, int minimum, int maximum,
                bool onRequest = false);
  /// To be called before the words of the traces are freed.
  void RemoveTraces() { recorder_.RemoveTraces(); }

  // GUI thread.
  /// Does nothing while the graph is open.
  void Open(int x, int y);
  void Close() override;
  /// The selected trace's value under the last click, while the graph stands still and has no time scale.
  [[nodiscard]] std::optional<std::int64_t> ReadOut() const;

  /// Samples the traces once, unless the graph stands still.
  void Sample() override;

 private:
  void SamplingThread();

  void Update() override { shown_ = recorder_.Copy(); }
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void DrawBySamples(TWFdc& dc);
  void DrawByTime(TWFdc& dc);
  void DrawSecondLines(TWFdc& dc, std::int64_t now);
  /// `columns`: the x of each tick, from the newest back.
  void DrawTraces(TWFdc& dc, const std::vector<int>& columns);
  void OnClick(bool withControlKey, TWFpoint point) override;
  void OnTitleButton(int index) override;

  TWFrecorder recorder_;
  TWFrecorder::Recording shown_;
  bool timeScale_ = true, grid_ = false, doubleWidth_ = false;
  std::optional<int> selected_;
  TWFpoint cursor_;

  plat::Event stop_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

/// The program's graph. Machine control adds its traces, a service page opens it.
extern TWFgraph TheGraph;
