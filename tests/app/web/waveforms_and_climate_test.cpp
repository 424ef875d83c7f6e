/*
 * Drives the running program through its web server and compares the answers with the files in its
 * folder, the channel settings, the climate log and the simulated heads. The waveform tests follow
 * one path: fields or an uploaded file become a stored waveform, which is then sent to a head. The
 * climate tests write log entries directly and read them back as JSON, XML and plots. The last two
 * tests repeat the work in a browser, where each action is followed by a wait, because the page
 * answers later.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QJsonArray>
#include <QJsonObject>
#include <filesystem>

#include "app/web/web_program.h"
#include "heads/simulated_heads.h"
#include "model/inks.h"
#include "model/records/climate_log.h"
#include "model/words/head_state.h"
#include "model/words/ink_channels.h"
#include "platform/processes/process.h"
#include "support/peers/browser.h"

using testing::Contains;

namespace {

using MachineWeb = WebProgram;

// The fields carry tenths: 2.5 comes back as 25 and 0.1 as 1. 25.6 would be 256, one more than a
// byte holds, and comes back as 0. Only four fields are sent, yet the waveform has all its 224
// steps.
TEST_F(MachineWeb, AWaveformIsSavedExportedImportedAndReachesItsHead) {
  ASSERT_TRUE(program.Start());
  const std::string values = "V0=2.5&V1=2.3&V2=25.6&V223=0.1";
  ASSERT_EQ(program.Post("/wfedit", "save=t1.wf&" + values).status, 200);
  // The slashes are encoded twice: one decoding turns %252F into %2F, and only a second one gives
  // the slash.
  const QJsonArray data = Json("/json/wf_load?file=Inks%252FWFtest%252Ft1.wf")["wf_data"].toArray();
  ASSERT_EQ(data.size(), 224);
  EXPECT_THAT((std::array{data[0].toInt(), data[1].toInt(), data[2].toInt(), data[223].toInt()}),
              testing::ElementsAre(25, 23, 0, 1));

  const std::string stored = program.folder.read("Inks/WFtest/t1.wf");
  EXPECT_EQ(program.Post("/wfedit", "export=w.wf&" + values).body, stored);
  std::string text = program.Post("/wfedit", "export=w.txt&" + values).body;
  // With commas for line ends, the import has to accept another separator than the export writes.
  // The upload named t2.txt is then stored as t2.wf, with the same bytes as t1.wf.
  std::ranges::replace(text, '\n', ',');
  EXPECT_EQ(program.Post("/wfedit?file=t2.txt", text).status, 200);
  EXPECT_EQ(program.folder.read("Inks/WFtest/t2.wf"), stored);

  EXPECT_EQ(program.Post("/wfedit", "commit=c.wf&V0=1").status, 200);
  EXPECT_THAT(GetInks()->waveforms, Contains("c.wf"));
  program.folder.write("Inks/WFtest/empty.wf", "");
  // The content is a whole waveform, so only the name can keep this file off the list. The
  // committed c.wf is not listed among the test files either.
  program.folder.write("Inks/WFtest/old.txt.wf", stored);
  EXPECT_EQ(Json("/json/wf_list")["wf_test"].toArray(), (QJsonArray{"t1.wf", "t2.wf"}));

  EXPECT_EQ(program.Get("/wfedit?upload=2&name=t2.wf").status, 200);
  EXPECT_EQ(InkChannelWaveform[2].get(), "t2.wf");
  // The head is compared with t1.wf although t2.wf was sent, which works because both hold the
  // same bytes.
  EXPECT_EQ(TheSimulatedHeads().HeadAt({0, 2}).waveform, FindWaveform("t1.wf"));
}

TEST_F(MachineWeb, WhatIsNoWaveformOrLiesElsewhereIsRefused) {
  ASSERT_TRUE(program.Start());
  // 224 bytes is the right size for a waveform, so "secret" can be refused only for where it lies.
  const std::string before = InkChannelWaveform[0].get(), whole(224, 'x');
  program.folder.write("secret", whole);
  program.folder.write("Inks/short.wf", "x");
  std::filesystem::create_directories("Inks/WFtest/folder.wf");
  // Two of these paths pair a good save with channel 8 or -1. The channel has to be checked before
  // anything is stored, or x.wf would exist at the end.
  for (const char* path :
       {"/wfedit?save=../x.wf", "/wfedit?commit=", "/wfedit?commit=D:x.wf", "/wfedit?save=folder.wf",
        "/wfedit?save=x.wf&upload=8&name=x.wf", "/wfedit?save=x.wf&upload=-1&name=x.wf",
        "/wfedit?upload=0&name=../secret", "/wfedit?upload=0&name=missing.wf", "/json/wf_load?file=secret",
        "/json/wf_load?file=Inks/%252E%252E/secret", "/json/wf_load?file=Inks/short.wf", "/json/wf_load"}) {
    EXPECT_EQ(program.Get(path).status, 422) << path;
  }
  EXPECT_EQ(program.Post("/wfedit?file=x.wf", whole.substr(1)).status, 422);
  EXPECT_EQ(program.Post("/wfedit?file=x.txt", whole + " 1 2 3").status, 422);
  EXPECT_EQ(program.Post("/wfedit?file=../x.wf", whole).status, 422);
  EXPECT_FALSE(std::filesystem::exists("Inks/WFtest/x.wf") || std::filesystem::exists("Inks/x.wf"));
  EXPECT_EQ(InkChannelWaveform[0].get(), before);
}

TEST_F(MachineWeb, TheClimateComesByTheDayAndWithAveragesOfTheLast500) {
  ASSERT_TRUE(program.Start());
  EXPECT_EQ(program.Get("/json/envlog?index=1").status, 500);
  // Day numbers below 1 count back into earlier months: 699 days ago asks for November 14 - 699 =
  // -685. Noon is quarter hour 48 of the day, the index used below.
  const auto noon = [](int daysAgo) {
    return plat::seconds_of({2023, 11, 14 - daysAgo, 12}, plat::Zone::local);
  };
  AppendEnvLog(noon(699), 30, 40);
  AppendEnvLog(noon(0), 20, 50);
  // 900 seconds later is the next slot, 49. The day's average is then (20 + 22) / 2 = 21.
  AppendEnvLog(noon(0) + 900, 22, 55);
  AppendHeadTemp();
  HeadTempColumns = 16;

  const QJsonDocument last = Json("/json/envlog"), first = Json("/json/envlog?index=0");
  EXPECT_EQ(last["days"].toInt(), 700);
  EXPECT_EQ(last["average_t"].toArray().size(), 500);
  EXPECT_EQ(last["average_t"][0].toInt(), 21);
  EXPECT_EQ(last["humidity"][49].toInt(), 55);
  // 23040 is 16 columns times 1440, the minutes of a day.
  EXPECT_EQ(last["headtemp"].toArray().size(), 23040);
  // The default of -1 tells a missing colour from a real 0.
  EXPECT_EQ(last["colors"][15].toInt(-1), 0);
  EXPECT_EQ(first["temperature"][48].toInt(), 30);
  EXPECT_EQ(first["current_date"], first["first_day"]);
  EXPECT_TRUE(first["average_t"].isUndefined());
  const std::string xml = program.Get("/xml/envlog").body;
  EXPECT_THAT(xml, testing::HasSubstr("<days>700</days>"));
  EXPECT_TRUE(plat::run({"xmllint", "--noout", "-"}, {.folder = {}, .input = xml, .output = {}}).succeeded());
  // The 700 days have the indexes 0 to 699, so 700 is the first one past the end.
  EXPECT_EQ(program.Get("/xml/envlog?index=700").status, 500);
  EXPECT_EQ(program.Get("/envlog.dat").body, program.folder.read("envlog.dat"));
}

TEST_F(MachineWeb, TheEditorChangesAWaveformInTheBrowser) {
  ASSERT_TRUE(program.Start());
  Browser browser(program);
  ASSERT_TRUE(browser.Open("wfedit"));
  ASSERT_TRUE(browser.Await("document.querySelector('#name').value === 'Simulated A.wf'"));
  browser.Fill("[name=V5]", "12.3");
  browser.TakePictures("waveform_editor");
  browser.Click("#upload");
  EXPECT_TRUE(browser.AwaitText("#state", "An installed waveform has this name"));

  // Markup, quotes, a letter beyond ASCII, and characters with a meaning in URLs have to survive
  // the page, the request and the file name unchanged.
  const std::string name = "<b>\"é\" & 5%41+.wf";
  browser.Fill("#name", name);
  browser.Fill("#channel", "2");
  browser.Click("#upload");
  ASSERT_TRUE(browser.AwaitText("#state", "Sent to the heads."));
  EXPECT_EQ(browser.Run("document.querySelector('#files').value"), "Inks/WFtest/" + name);
  Waveform expected = FindWaveform("Simulated A.wf").value();
  expected[5] = 123;
  EXPECT_EQ(TheSimulatedHeads().HeadAt({0, 2}).waveform, expected);

  // Exports the fields as text and puts the result into the file input as if a user had chosen it.
  // Setting the files from a script fires no event, so the change event is sent by hand.
  browser.Run(R"((async () => {
    const files = new DataTransfer();
    files.items.add(new File([await (await post({export: 'a.txt'})).blob()], 'a.txt'));
    part('file').files = files.files;
    part('file').dispatchEvent(new Event('change'));
  })())");
  ASSERT_TRUE(browser.AwaitText("#state", "Imported."));
  EXPECT_EQ(FindWaveform("a.wf"), expected);
}

TEST_F(MachineWeb, TheClimateIsPlottedInTheBrowser) {
  program.Preset("HeadsLayout.NumberOfColors=3");
  ASSERT_TRUE(program.Start());
  HeadTempColumns = 12;  // as on a machine where four colours share a head
  const std::int64_t now = plat::now().seconds;
  // Three days of 96 quarter hours. Temperature runs from 20 to 26 and humidity from 45 to 59, so
  // no point of a full day may lie below 45.
  for (int quarter = 0; quarter < 96 * 3; ++quarter) {
    AppendEnvLog(now - 900 * quarter, 20 + quarter / 12 % 7, 45 + quarter / 5 % 15);
  }
  AppendEnvLog(now - 900 * (96 * 3 + 4), 25, 40);  // between two gaps
  AppendHeadTemp();
  Browser browser(program);
  ASSERT_TRUE(browser.Open("envgraph.html"));
  ASSERT_TRUE(browser.Await("days.data.datasets[0]?.data.length === 4"));
  EXPECT_EQ(browser.Run("heads.legend.legendItems.map(item => item.text).join()"),
            "Colour 1,Colour 2,Colour 3");
  browser.TakePictures("environment");
  browser.Click("#earlier");
  EXPECT_TRUE(
      browser.Await("shown.day_index === 2 && room.data.datasets[1].data.every(point => point.y >= 45)"));
  browser.Run("showDay(0)");
  EXPECT_TRUE(browser.Await("shown.day_index === 0"));
  // A sample without neighbours has no line to show it, so it needs a dot of its own.
  EXPECT_EQ(browser.Run("room.getDatasetMeta(0).data.filter(p => p.options.radius > 0 && !p.skip).length"),
            "1");
  browser.TakePictures("environment_with_gaps");
}

}  // namespace
