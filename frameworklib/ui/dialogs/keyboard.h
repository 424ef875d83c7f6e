#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/ui/panel/guest_page.h"
#include "frameworklib/ui/window/modal.h"

class TWFparm;

/// The on-screen keyboard: the operator types a new value for one parameter, which reads it after every key.
/// A keypad for numbers, else letters in two layers; a page that the parameter names stands beside the keys.
/// Its answer is 1 when the value was accepted with Enter. GUI thread.
class TWFkeyboard : public TWFmodal {
 public:
  /// `password`: the value is shown as dots.
  TWFkeyboard(std::string_view prompt, TWFparm& parameter, bool password);
  ~TWFkeyboard() override;

  void OnButtonDown(int kind, int x, int y) override;
  void OnButtonUp(bool notOnWidget, int x, int y) override;
  void OnCommand(const TWFcommand& command) override;

  // For the page beside the keys.
  [[nodiscard]] bool IsValueValid() const override { return valid_; }
  void SetParmValue(int value) override;

  void DrawValue();

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  void OnRefreshTimer() override;

 private:
  // Building.
  [[nodiscard]] bool IsSheet() const;  ///< a part of a wide panel, not all of a small one
  void Place();
  void DrawGround();
  void CreateKeys();

  // Typing.
  void Type(wchar_t character);
  void EraseLast();
  void Clear();
  void ReadText();
  void ShowTakenValue();
  void Accept();
  void Cancel();
  void ShowLayer();

  void DrawField();
  [[nodiscard]] TWFrect Field() const;
  [[nodiscard]] TWFrect ClearIcon() const;

  TWFparm& parameter_;
  const bool password_;
  const bool isNumber_;
  std::optional<TWFguestPage> page_;
  std::string change_;  ///< for the log: what the value changes from
  std::string text_;    ///< typed so far
  bool valid_ = false;
  bool shift_ = false, capsLock_ = false;
  bool shiftUsed_ = false;  ///< a character was typed with it

  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;  ///< pixels
  TWFsize cell_;
};
