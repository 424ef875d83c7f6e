#pragma once

#include <QByteArray>
#include <QCoreApplication>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <future>
#include <string>
#include <string_view>
#include <utility>

#include "app/start_list.h"
#include "frameworklib/core/app.h"
#include "frameworklib/http/web.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/panel/panel.h"
#include "support/eventually.h"

/// The program as far as the web pages see it: a panel, parameters, accounts, a server, and files to back up.
class WebPages : public testing::Test {
 protected:
  class Program : public TWFapp {
   public:
    std::vector<TWFbackupEntry> BackupList() const override {
      return {{"[TITLE]", "Parameters"},
              {"Motion.par", "Motion <b>"},
              {"admins.dat", "Administrators"},
              {"users.dat", "Users"},
              {"[COLUMN]", ""},
              {"[TITLE]", "Media"}};
    }
    void GetBackupName(std::string& name, std::string& extensions) const override {
      name = "VX3 1";
      extensions = ".vxbk,.vxx";
    }
    /// Nobody is there to close its box.
    bool SetError(const TWFerrorEvent& /*event*/) override { return false; }
  };
  class Panel : public TWFpanel {
   public:
    void OnCommand(const TWFcommand& command) override { commands.push_back(command.id); }
    void OnValuesChanged() override { ++valueChanges; }
    std::vector<int> commands;
    int valueChanges = 0;
  };

  void SetUp() override {
    // An account for each level, named and opened by its number.
    for (int level = 1; level <= levelDeveloper; ++level) {
      const std::string name = std::to_string(level);
      ASSERT_EQ(app.AddAccount(level > 3 ? TWFapp::admins : TWFapp::users, name, name, name, level), 0);
    }
    app.xmlAuthDisabled = 1;
    CreateWebResources();
    ASSERT_TRUE(StartWebServer("/", 0));
  }
  void TearDown() override { StopWebServer(); }

  /// Runs the client on a thread of its own, as the pages may need the panel's.
  template <class Work>
  static auto Serve(Work work) {
    auto result = std::async(std::launch::async, std::move(work));
    while (result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) Settle();
    Settle();
    return result.get();
  }
  static void Settle() {
    for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
  }
  [[nodiscard]] static bool SettleUntil(const std::function<bool()>& done) {
    return Eventually([&] {
      Settle();
      return done();
    });
  }

  static std::string LoginOf(int level) {
    if (level == levelNone) return "";
    const QByteArray name = QByteArray::number(level);
    return "Authorization: Basic " + (name + ':' + name).toBase64().toStdString() + "\r\n";
  }
  static std::string Get(const std::string& path, int level = levelNone) {
    return Serve([=] { return Client(WebServerPort()).Get(path, LoginOf(level)); });
  }
  static std::string PostRequest(const std::string& path, const std::string& type, const std::string& body,
                                 int level = levelTWAdministrator) {
    return "POST " + path + " HTTP/1.1\r\n" + LoginOf(level) + "Content-Type: " + type +
           "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
  }
  static std::string Post(const std::string& path, const std::string& type, const std::string& body,
                          int level = levelTWAdministrator) {
    return Serve([=] { return Client(WebServerPort()).Ask(PostRequest(path, type, body, level)); });
  }
  static QJsonObject Json(const std::string& text) {
    return QJsonDocument::fromJson(QByteArray::fromStdString(text)).object();
  }

  const TemporaryFolder folder;

 private:
  const OffscreenApplication application_;

 protected:
  Program app;
  Panel panel;
};
