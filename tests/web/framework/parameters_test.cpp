#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/panel/page.h"
#include "web/framework/parameters.h"
#include "web/web_pages.h"

using testing::HasSubstr;

namespace {

constexpr int idSpeed = 40;

class ParameterPages : public WebPages {
 protected:
  void SetUp() override {
    WebPages::SetUp();
    // These parameters are not a machine's, so the stream tells of no machine.
    StopWebServer();
    stream.Register("/sse", levelNone, 1);
    ASSERT_TRUE(StartWebServer("/", 0));

    const auto choices =
        std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"<Slow>", "\"Quick\""});
    parameters.emplace_back("Motion.Speed", 10, 20, 100, &speed, idSpeed, "%.0f %%");
    parameters.emplace_back("Motion.Mode", 0, 0, 1, TWFunbound<std::uint8_t>, 0, "", choices);
    parameters.emplace_back("Motion.Depth", 1, 2, 4, TWFunbound<double>, 0, "-%.1f");
    parameters.emplace_back("Net.Address", "10.0.0.1", nullptr, 0, "%N");
    parameters.emplace_back("Net.Name", "a\\b \"c\"", nullptr, 0);
    TWFparm::Load();
  }

  static QJsonValue ValueIn(const QJsonArray& list, const QString& name) {
    for (const QJsonValue& one : list) {
      if (one["id"] == name) return one["value"];
    }
    return {};
  }
  static QJsonValue Listed(const QString& name) {
    return ValueIn(Json(BodyOf(Get("/json/parms")))["parms"].toArray(), name);
  }

  TWF_HTTP_JSON_EventStream stream;
  plat::Shared<std::int32_t> speed = 0;
  std::deque<TWFparm> parameters;
};

constexpr TWFdeclaration speedPage[] = {{.id = idSpeed, .style = UI_EDIT, .width = 2, .height = 1}};

/// Reads events until one of the channel holds the text.
void AwaitEvent(Client& client, std::string_view text) {
  for (;;) {
    const std::string event = client.ReadTo("\n\n");
    if (event.empty()) FAIL() << "the stream ended";
    if (event.starts_with("event: Parameters\n") && event.find(text) != std::string::npos) return;
  }
}

TEST_F(ParameterPages, AChangeGoesTheWholeRoadBothWays) {
  TWFpage page("Speed", speedPage);
  panel.show();
  panel.ShowPage("Speed");
  Settle();
  Client stream(WebServerPort());
  stream.Send("GET /sse HTTP/1.1\r\n\r\n");
  Serve([&] { AwaitEvent(stream, "\"value\": 20"); });
  EXPECT_TRUE(panel.hasWebClient);

  const std::string reply = Get("/set_parm?Motion.Speed=55&Motion.Mode=1", levelTWAdministrator);
  EXPECT_EQ(Json(BodyOf(reply))["value"], 55);
  EXPECT_EQ(speed, 55);
  EXPECT_EQ(panel.Widget(idSpeed).GetValueText(), "55 %");
  EXPECT_EQ(panel.valueChanges, 1);
  EXPECT_EQ(Listed("Motion.Speed"), 55);
  EXPECT_EQ(Listed("Motion.Mode"), "<Slow>") << "only the first argument counts";
  Serve([&] { AwaitEvent(stream, "\"value\": 55"); });
  EXPECT_TRUE(
      Eventually([&] { return folder.read("Motion.par").find("Motion.Speed=55\r\n") != std::string::npos; }));

  // Two changes in a row: the stream tells the second, however soon it comes.
  panel.Widget(idSpeed).SetText("%d", 60);
  panel.Widget(idSpeed).SetText("%d", 70);
  EXPECT_EQ(Listed("Motion.Speed"), 70);
  Serve([&] { AwaitEvent(stream, "\"value\": 70"); });

  stream.Close();
  EXPECT_TRUE(SettleUntil([&] { return !panel.hasWebClient; }));
  panel.DisplayPage(nullptr);
}

TEST_F(ParameterPages, TheStreamTellsOfAParameterThatNoControlShows) {
  Client stream(WebServerPort());
  stream.Send("GET /sse HTTP/1.1\r\n\r\n");
  Serve([&] { AwaitEvent(stream, "10.0.0.1"); });
  // Twice, as the stream looks once more by itself after it has told something.
  for (const std::string address : {"10.0.0.2", "10.0.0.3"}) {
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
    Get("/set_parm?Net.Address=" + address, levelTWAdministrator);
    Serve([&] { AwaitEvent(stream, address); });
  }
}

TEST_F(ParameterPages, WhatIsRefusedStaysAsItWas) {
  const struct {
    const char* argument;
    const char* reason;  ///< null: accepted
    const char* parameter;
    QJsonValue value;
  } cases[] = {
      {"Motion.Speed=101", "It must be a number from 10 % to 100 %.", "Motion.Speed", 20},
      {"Motion.Speed=fast", "It must be a number from 10 % to 100 %.", "Motion.Speed", 20},
      {"Motion.Speed=", "It must be a number from 10 % to 100 %.", "Motion.Speed", 20},
      {"Motion.Speed=25,5", "It must be a number from 10 % to 100 %.", "Motion.Speed", 20},
      {"Motion.Speed=25+5", "It must be a number from 10 % to 100 %.", "Motion.Speed", 20},
      {"Motion.Speed=25.5.5", "It must be a number from 10 % to 100 %.", "Motion.Speed", 20},
      {"Motion.Speed=%2B2e1+%25", nullptr, "Motion.Speed", 20},
      {"Motion.Mode=--1", "It must be one of the choices.", "Motion.Mode", "<Slow>"},
      {"Motion.Mode=%22Quick%22", nullptr, "Motion.Mode", "\"Quick\""},
      {"Motion.Mode=none", "It must be one of the choices.", "Motion.Mode", "\"Quick\""},
      {"Motion.Mode=0", nullptr, "Motion.Mode", "<Slow>"},
      {"Motion.Depth=-2.5", nullptr, "Motion.Depth", -2.5},
      {"Net.Address=10.0.0.256", "It must be a network address.", "Net.Address", "10.0.0.1"},
      {"Net.Name=%C3%A9%3Cb%3E%22%5C", nullptr, "Net.Name", "é<b>\"\\"},
      {"No.Name=1", "Unknown parameter", "No.Name", {}},
  };
  for (const auto& [argument, reason, parameter, value] : cases) {
    const std::string reply = Get(std::string("/set_parm?") + argument, levelTWAdministrator);
    EXPECT_EQ(StatusLine(reply), reason ? "HTTP/1.1 422 Unprocessable Content" : "HTTP/1.1 200 OK")
        << argument;
    EXPECT_THAT(reply, HasSubstr(reason ? reason : parameter));
    EXPECT_EQ(Listed(parameter), value) << argument;
  }

  parameters[0].BeginEdit();
  EXPECT_THAT(Get("/set_parm?Motion.Speed=30", levelTWAdministrator), HasSubstr("It is being changed"));
  parameters[0].EndEdit();
  EXPECT_EQ(speed, 20);
}

}  // namespace
