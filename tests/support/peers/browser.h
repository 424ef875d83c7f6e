#pragma once

#include <gtest/gtest.h>
#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"

class QJsonObject;
class TestProgram;

/// Chromium without a window, at the web server of a program that has started, logged in with all rights. The
/// machine's time passes in Await. A script error or a failed request that the test has not taken fails it.
///
///     Browser browser(program);
///     ASSERT_TRUE(browser.Open("wfedit"));
///     browser.Fill("#name", "a.wf");
///     browser.Click("#save");
///     EXPECT_TRUE(browser.AwaitText("#state", "Saved."));
class Browser {
 public:
  explicit Browser(TestProgram& program);
  ~Browser();
  Browser(const Browser&) = delete;
  Browser& operator=(const Browser&) = delete;

  /// Until it has loaded.
  [[nodiscard]] testing::AssertionResult Open(std::string_view path);
  /// From now on as that account: the browser answers the server's challenge, and keeps the login.
  [[nodiscard]] testing::AssertionResult LogIn(std::string_view name, std::string_view password);
  /// 1280 at first. Up to 600 it is a phone's, which lays a page out as its viewport says.
  void SetWidth(int pixels);
  /// The value of a JavaScript expression as a text; of a promise what it resolves to.
  std::string Run(std::string_view expression);
  /// Until the expression is true.
  [[nodiscard]] testing::AssertionResult Await(std::string_view condition);

  // Elements, by a CSS selector. A question that the page asks is answered with yes.
  void Click(std::string_view selector);
  void Fill(std::string_view selector, std::string_view value);
  /// Until its text has `part` in it.
  [[nodiscard]] testing::AssertionResult AwaitText(std::string_view selector, std::string_view part);

  std::vector<std::string> TakeFaults();
  /// Writes NAME_1280.png and NAME_400.png into the folder that the environment's ELKFW_PICTURES names;
  /// without that, nothing.
  void TakePictures(std::string_view name);

 private:
  int Send(const char* method, const QJsonObject& parameters);
  /// Sends, and returns the result.
  QJsonObject Call(const char* method, const QJsonObject& parameters);
  /// Empty when the browser is gone or silent.
  QJsonObject Receive();
  void OnEvent(const QJsonObject& event);
  [[nodiscard]] testing::AssertionResult Navigate(std::string_view login, std::string_view path);

  TestProgram& program_;
  plat::Descriptor socket_;
  pid_t process_ = 0;
  std::string received_, session_;
  int calls_ = 0;
  std::vector<std::string> faults_;
};
