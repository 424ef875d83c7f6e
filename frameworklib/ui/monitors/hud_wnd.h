#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/dc.h"
#include "platform/threads/shared.h"

class QWidget;

/// The base of the small windows that a service engineer opens over the panel, such as the monitors. Such a
/// window always stays on top, moves with its title bar, closes by the circle in its title bar, and draws
/// itself anew at regular intervals. The object stays when its window is closed, and can open it again.
///
/// Only the GUI thread may call these functions, unless a comment says otherwise. Any thread may call IsOpen.
class HUDwnd {
 public:
  HUDwnd() = default;
  virtual ~HUDwnd();
  HUDwnd(const HUDwnd&) = delete;
  HUDwnd& operator=(const HUDwnd&) = delete;

  [[nodiscard]] bool IsOpen() const { return isOpen_; }
  /// Closes the window. Does nothing when it is not open.
  virtual void Close();
  /// Closes all open windows that are derived from this class.
  static void CloseAll();

  /// Returns Qt's window, or null while it is closed.
  [[nodiscard]] QWidget* Window() const;
  /// Reads and draws anew what the window shows. The new picture is on the screen when this function returns.
  void Repaint();

  // The window's content stands in rows of text below the title bar. All heights are in pixels. RowTop
  // returns where a row begins, RowAt returns the row at a height, and HeightFor returns the height of a
  // window with so many rows.
  static constexpr int firstRowTop = 20, rowHeight = 14;
  [[nodiscard]] static constexpr int RowTop(int row) { return firstRowTop + row * rowHeight; }
  [[nodiscard]] static constexpr int RowAt(int y) { return (y - firstRowTop) / rowHeight; }
  [[nodiscard]] static constexpr int HeightFor(int rows) { return RowTop(rows) + 5; }

  /// A button in the title bar. It is lit while what it stands for is switched on.
  struct TitleButton {
    std::string label;
    bool isLit = false;
  };
  /// Returns the places of the title bar's buttons as they were last drawn, from left to right.
  [[nodiscard]] const std::vector<TWFrect>& TitleButtonZones() const { return zones_; }

 protected:
  /// The settings that a window chooses when it opens.
  struct Look {
    int refreshMs = 500;               ///< the time between two refreshes
    unsigned titleFormat = DT_CENTER;  ///< how the title lies in its bar
    bool isOpaque = false;             ///< if false, what lies below the window shines through a little
  };
  /// Opens the window with its upper left corner at `place` on the screen. With an x below 0, the window's
  /// right edge lies so many pixels left of the screen's right edge. With a y below 0, the window's lower
  /// edge lies so many pixels above the screen's lower edge. On the panel computer `place` does not
  /// count: the window opens over the panel's upper left corner. Does nothing while the window is open.
  void Open(TWFpoint place, TWFsize size, std::string_view title, const Look& look);
  /// Sets the size that the window has from its next drawing on.
  void Resize(TWFsize size);
  [[nodiscard]] TWFsize Size() const { return size_; }
  [[nodiscard]] static TWFsize ScreenSize();

  // Each window overrides those of the next functions that it needs. At every refresh Update, DrawFrame and
  // DrawValues are called, in this order.
  /// Reads what the window is to show. May call Resize.
  virtual void Update() {}
  /// DrawFrame draws what stands still, such as labels, and DrawValues what changes. When either is called,
  /// white and the title font are selected for texts.
  virtual void DrawFrame(TWFdc& /*dc*/) {}
  virtual void DrawValues(TWFdc& /*dc*/) {}
  /// Takes one sample of what the window records. This class never calls the function. Only the graph has a
  /// use for it, and calls it on a thread of its own.
  virtual void Sample() {}
  // The window is drawn anew after each call of OnClick and OnTitleButton.
  /// Called at a press below the title bar. `point` is its place in the window.
  virtual void OnClick(bool /*withControlKey*/, TWFpoint /*point*/) {}
  /// Called at a press on a button of the title bar. The leftmost button has the index 0.
  virtual void OnTitleButton(int /*index*/) {}

  // These help to draw.
  // `black` is for dark texts and grounds. It looks the same as pure black, which is 0.
  static constexpr TWFcolour white = 0xFFFFFF, light = 0xC8C8C8, grey = 0x808080, black = 0x010101;
  [[nodiscard]] static TWFfont TitleFont();
  [[nodiscard]] static TWFfont SmallFont();
  /// Fills the rectangle with a colour that covers everything below.
  static void Fill(TWFdc& dc, const TWFrect& rect, TWFcolour colour);
  /// Draws a text in a row, between the x `left` and the x `right`. `format` tells where the text lies
  /// between them, such as DT_RIGHT. A text that is too wide gets a smaller font.
  static void DrawCell(TWFdc& dc, std::string_view text, int left, int right, int row, unsigned format);
  /// Draws a small box with a label, which looks like a button of the title bar. SwitchWidth returns the
  /// width of the box. Both functions leave the small font selected.
  static void DrawSwitch(TWFdc& dc, const TitleButton& button, TWFpoint corner);
  [[nodiscard]] static int SwitchWidth(TWFdc& dc, std::string_view label);
  /// Draws the buttons at the right end of the title bar, and notes their places, so that presses find them.
  /// To be called by DrawFrame.
  void DrawTitleButtons(TWFdc& dc, std::span<const TitleButton> buttons);
  /// Draws a vertical line between neighbouring columns.
  void DrawColumnLines(TWFdc& dc, int columnWidth) const;

 private:
  /// The window as Qt shows it.
  class Frame;

  /// Calls Update, draws the whole window in memory and hands the picture to the frame.
  void Draw();
  /// Draws the grey ground, the title bar and the circle that closes the window.
  void DrawGround(TWFdc& dc) const;
  /// Answers a press. Returns false for a press on a free part of the title bar. The caller then lets the
  /// pointer drag the window.
  bool Press(bool withControlKey, TWFpoint point);
  /// Notes that the window is gone.
  void ForgetWindow();

  plat::Shared<bool> isOpen_ = false;
  /// The open window, or null. The window is not destroyed here but by Qt, some time after it was closed,
  /// because one of the window's own events may have closed it.
  Frame* frame_ = nullptr;
  TWFsize size_;
  std::string title_;
  unsigned titleFormat_ = DT_CENTER;
  std::vector<TWFrect> zones_;  ///< see TitleButtonZones
};
