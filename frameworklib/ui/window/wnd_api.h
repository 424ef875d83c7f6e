#pragma once

#include <mutex>
#include <span>

#include "frameworklib/ui/drawing/dc.h"

/// A window as pages see it, without Qt. TWFwnd implements it.
///
/// Three pictures: the background layer holds what stands still, the composition layer the background and the
/// widgets, and the presented picture is what the screen shows. Any thread may draw into the layers under the
/// drawing lock, and present them; all else belongs to the GUI thread.
class TWFwndApi {
 public:
  // Drawing. A width or height of 0 is that of the design.
  [[nodiscard]] virtual std::unique_lock<std::recursive_mutex> LockDrawing() = 0;
  [[nodiscard]] virtual TWFdc& Background() = 0;
  [[nodiscard]] virtual TWFdc& Composition() = 0;
  /// Shows the rectangle of the composition layer. Nothing is shown while a page is being built.
  virtual void Present(int x, int y, int width, int height) = 0;
  /// Presents the rectangles, or everything without any. On the GUI thread they are on the screen when it
  /// returns.
  virtual void RedrawRegion(std::span<const TWFrect> region) = 0;
  virtual void RestoreBackground(int x, int y, int width, int height) = 0;
  virtual void SetBackground(const TWFimage& image) = 0;  ///< in the design's size; null: the skin's
  /// Makes all that is drawn now the background, until PopBackground. False when five are saved already.
  virtual bool PushBackground() = 0;
  virtual void PopBackground() = 0;

  // Places in grid units: cells, `pixels` + pixels, or -1 for "where the last control ended".
  static constexpr int pixels = 4096;
  [[nodiscard]] static constexpr double InPixels(int count) { return pixels + count; }
  [[nodiscard]] virtual TWFpoint ComputePosition(double gridX, double gridY) const = 0;
  [[nodiscard]] virtual TWFsize ComputeSize(double gridWidth, double gridHeight) const = 0;

  /// An operator changed a value.
  virtual void OnValuesChanged() {}
  /// The page beside a keyboard asks whether the typed value is valid, and may put another in its place.
  [[nodiscard]] virtual bool IsValueValid() const { return true; }
  virtual void SetParmValue(int /*value*/) {}

  /// Closes the window with that answer. The panel's own EndModal ends the program's run, and may be called
  /// on any thread.
  virtual void EndModal(int result) = 0;
  /// The answer of every window that is open, or opens, when the program ends.
  static constexpr int unanswered = -1;

 protected:
  ~TWFwndApi() = default;
};
