#pragma once

#include <mutex>
#include <span>

#include "frameworklib/ui/drawing/dc.h"

/// A window as pages see it, without Qt. TWFwnd implements it.
///
/// A window has three pictures. The background layer holds what stands still, such as frames. The composition
/// layer holds the background and the widgets. The presented picture is what the screen shows. Any thread may
/// draw into the two layers under the drawing lock, and present them. All other operations are for the GUI
/// thread.
class TWFwndApi {
 public:
  // Drawing. Places and sizes are in pixels. A width or height of 0 stands for that of the whole window.
  /// Locks both layers until the returned object is destroyed. One thread may hold several of these locks.
  [[nodiscard]] virtual std::unique_lock<std::recursive_mutex> LockDrawing() = 0;
  [[nodiscard]] virtual TWFdc& Background() = 0;
  [[nodiscard]] virtual TWFdc& Composition() = 0;
  /// Shows the rectangle of the composition layer on the screen. Does nothing while a page is being built, so
  /// that the operator never sees a page half finished.
  virtual void Present(int x, int y, int width, int height) = 0;
  /// Presents the rectangles, or the whole window when there are none. On the GUI thread they are on the
  /// screen when this returns.
  virtual void RedrawRegion(std::span<const TWFrect> region) = 0;
  /// Copies the rectangle of the background layer into the composition layer, which wipes the widgets there.
  virtual void RestoreBackground(int x, int y, int width, int height) = 0;
  /// Fills the background layer with the picture, stretched to the window's size. Null stands for the skin's
  /// own background.
  virtual void SetBackground(const TWFimage& image) = 0;
  /// Saves the background layer, and puts a copy of the composition layer in its place. PopBackground brings
  /// the saved background back. Returns false, and changes nothing, when five backgrounds are saved already.
  /// Nothing in the program calls PushBackground or PopBackground.
  virtual bool PushBackground() = 0;
  virtual void PopBackground() = 0;

  // Places and sizes in grid units. A number below `pixels` counts cells of the grid. `pixels` + n stands for
  // n pixels. As a place, -1 means "where the last control ended". As a size, 0 means one cell.
  static constexpr int pixels = 4096;
  [[nodiscard]] static constexpr double InPixels(int count) { return pixels + count; }
  // These two turn grid units into pixels.
  [[nodiscard]] virtual TWFpoint ComputePosition(double gridX, double gridY) const = 0;
  [[nodiscard]] virtual TWFsize ComputeSize(double gridWidth, double gridHeight) const = 0;

  /// Called by widgets, the keyboard and the web server when the value of a control or parameter may have
  /// changed. A window can override this function to learn of that, but no window of the program does.
  virtual void OnValuesChanged() {}
  // The keyboard's window can show a page beside the keys. Such a page asks whether the typed value is valid,
  // and may put another value in its place.
  [[nodiscard]] virtual bool IsValueValid() const { return true; }
  virtual void SetParmValue(int /*value*/) {}

  /// Closes the window, whose RunModal then returns `result`. The panel's own EndModal ends the program's
  /// run, and may be called on any thread.
  virtual void EndModal(int result) = 0;
  /// The result of a window that the operator has not answered, for example because the end of the program or
  /// a stop of the machine has closed the window.
  static constexpr int unanswered = -1;

 protected:
  ~TWFwndApi() = default;
};
