#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/dc.h"
#include "platform/threads/shared.h"

class QWidget;

/// The base of the small windows that a service engineer opens over the panel: always on top, dragged by the
/// title bar, closed by its circle, and drawn anew by a timer. The object keeps its settings while it has no
/// window. GUI thread, but IsOpen.
class HUDwnd {
 public:
  HUDwnd() = default;
  virtual ~HUDwnd();
  HUDwnd(const HUDwnd&) = delete;
  HUDwnd& operator=(const HUDwnd&) = delete;

  [[nodiscard]] bool IsOpen() const { return isOpen_; }
  virtual void Close();
  static void CloseAll();

  /// Null while it is closed.
  [[nodiscard]] QWidget* Window() const;
  /// Reads anew what the window shows, and has that on the screen when it returns.
  void Repaint();

  /// Everything below the title bar stands in rows.
  static constexpr int firstRowTop = 20, rowHeight = 14;
  [[nodiscard]] static constexpr int RowTop(int row) { return firstRowTop + row * rowHeight; }
  [[nodiscard]] static constexpr int RowAt(int y) { return (y - firstRowTop) / rowHeight; }
  [[nodiscard]] static constexpr int HeightFor(int rows) { return RowTop(rows) + 5; }

  struct TitleButton {
    std::string label;
    bool isLit = false;
  };
  /// Where the buttons of the title bar were drawn last, from left to right.
  [[nodiscard]] const std::vector<TWFrect>& TitleButtonZones() const { return zones_; }

 protected:
  struct Look {
    int refreshMs = 500;
    unsigned titleFormat = DT_CENTER;
    bool isOpaque = false;
  };
  /// Opens the window at that place of the screen; a coordinate below 0 counts from the right or bottom edge.
  /// Does nothing while the window is open.
  void Open(TWFpoint place, TWFsize size, std::string_view title, const Look& look);
  void Resize(TWFsize size);
  [[nodiscard]] TWFsize Size() const { return size_; }
  [[nodiscard]] static TWFsize ScreenSize();

  // What a kind of window does of its own. The first three follow each other at every tick.
  /// Reads what is to be shown; may resize the window.
  virtual void Update() {}
  // Both begin with white text in the title font.
  virtual void DrawFrame(TWFdc& /*dc*/) {}
  virtual void DrawValues(TWFdc& /*dc*/) {}
  /// For a window that samples on a thread of its own.
  virtual void Sample() {}
  // The window is repainted after both.
  /// A press below the title bar.
  virtual void OnClick(bool /*withControlKey*/, TWFpoint /*point*/) {}
  virtual void OnTitleButton(int /*index*/) {}

  // For drawing.
  static constexpr TWFcolour white = 0xFFFFFF, light = 0xC8C8C8, grey = 0x808080, black = 0x010101;
  [[nodiscard]] static TWFfont TitleFont();
  [[nodiscard]] static TWFfont SmallFont();
  static void Fill(TWFdc& dc, const TWFrect& rect, TWFcolour colour);
  /// Draws the text between `left` and `right` of a row, in a smaller font where it has no room.
  static void DrawCell(TWFdc& dc, std::string_view text, int left, int right, int row, unsigned format);
  /// A small box with a label, as wide as SwitchWidth says.
  static void DrawSwitch(TWFdc& dc, const TitleButton& button, TWFpoint corner);
  [[nodiscard]] static int SwitchWidth(TWFdc& dc, std::string_view label);
  void DrawTitleButtons(TWFdc& dc, std::span<const TitleButton> buttons);
  void DrawColumnLines(TWFdc& dc, int columnWidth) const;

 private:
  class Frame;

  void Draw();
  void DrawGround(TWFdc& dc) const;
  /// False for a press that begins a drag.
  bool Press(bool withControlKey, TWFpoint point);
  void ForgetWindow();

  plat::Shared<bool> isOpen_ = false;
  Frame* frame_ = nullptr;  ///< belongs to Qt: it may be closed from inside its own events
  TWFsize size_;
  std::string title_;
  unsigned titleFormat_ = DT_CENTER;
  std::vector<TWFrect> zones_;
};
