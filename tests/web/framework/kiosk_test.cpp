#include <atomic>
#include <ostream>

#include "frameworklib/http/content.h"
#include "frameworklib/http/web.h"
#include "platform/processes/process.h"
#include "support/eventually.h"

namespace {

struct KioskCase {
  const char* file;
  const char* fetched;  ///< by its script
};

void PrintTo(const KioskCase& one, std::ostream* out) {
  *out << one.file;
}

class Kiosk : public Web, public testing::WithParamInterface<KioskCase> {
  void SetUp() override {}  // the server starts behind its pages
};

TEST_P(Kiosk, APageOpenedWithNameAndPasswordInItsAddressFetchesItsData) {
  app.dataFolder = DATA_FOLDER;
  app.xmlAuthDisabled = 1;
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "kiosk", "secret", "secret", levelUser), 0);
  std::atomic<bool> hasFetched = false;
  const Page page("/page", levelUser, 0, Says(HTTP_LoadContent(GetParam().file)));
  const Page data(GetParam().fetched, levelUser, 0, [&](Page&, const TWFhttpRequest&) {
    hasFetched = true;
    return TWFhttpResult::done;
  });
  ASSERT_TRUE(StartWebServer("/", 0));

  plat::RunResult::Outcome why{};
  const auto browser =
      plat::Child::start({"env", "TMPDIR=" + folder.path().string(), "chromium", "--headless", "--no-sandbox",
                          "--no-proxy-server", "--remote-debugging-port=0",
                          "--user-data-dir=" + (folder.path() / "browser").string(),
                          "http://kiosk:secret@127.0.0.1:" + std::to_string(WebServerPort()) + "/page"},
                         {}, why);
  ASSERT_TRUE(browser);
  EXPECT_TRUE(Eventually([&] { return hasFetched.load(); }));
  browser->kill();
  EXPECT_TRUE(browser->wait());
  StopWebServer();  // before its pages go
}

INSTANTIATE_TEST_SUITE_P(Pages, Kiosk,
                         testing::Values(KioskCase{"parms.html", "/json/parms"},
                                         KioskCase{"remote.html", "/remote"}));

}  // namespace
