/*
 * Checks the start files that the simulator makes for its builds against their readers. The first
 * test holds each parameter line against the catalogue, in memory only. The other two make a
 * TemporaryFolder first and then call sim::prepare, which puts the files there: one loads them as
 * parameters, the other downloads each device dictionary to a simulated node.
 */
#include "simulation/machines/start_files.h"

#include <gmock/gmock.h>

#include <map>

#include "frameworklib/automation/machine.h"
#include "machine_bench.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "platform/text.h"

namespace {

using sim::Variant;

TEST(StartFiles, EveryLineGivesAParameterOfTheCatalogueANewValueInItsRange) {
  std::vector<sim::Build> builds;
  for (int model = 0; model < std::ssize(modelRows); ++model) builds.emplace_back(model);
  for (const Variant variant : {Variant::big_roll, Variant::dual_unwinder, Variant::front_winder}) {
    builds.emplace_back(11, variant);
  }
  for (const Variant variant : {Variant::external_rolls, Variant::roll_links})
    builds.emplace_back(12, variant);

  for (const sim::Build& build : builds) {
    // The build's number serves as MachineModel too, so both sides must sort it into the same
    // family.
    ModelIndex = static_cast<MachineModel>(build.model);
    EXPECT_EQ(ModelIs(models::vx4Family), build.family() == sim::Family::vx4);
    EXPECT_EQ(ModelIs(models::legacyFamily), build.family() == sim::Family::legacy);
    const ParameterCatalogue catalogue;
    // Built anew for each build, because the lines found are taken out of it.
    std::map<std::string, TWFparm*> parameters;
    for (TWFparm* const parm : TWFparm::All()) parameters[parm->name()] = parm;

    for (const auto& [file, content] : sim::start_files(build)) {
      if (!file.ends_with(".par")) continue;
      for (const std::string& line : plat::text_lines(content)) {
        SCOPED_TRACE(std::string(build.name()) + ": " + line);
        // "Options.EnableDryer=0" gives the name "Options.EnableDryer" and the text "0", and
        // belongs in Options.par. A line without '=' makes the second substr throw, which fails
        // the test.
        const std::string name = line.substr(0, line.find('='));
        const std::string text = line.substr(name.size() + 1);
        EXPECT_EQ(file, name.substr(0, name.find('.')) + ".par");
        // Each only once.
        const auto found = parameters.extract(name);
        // Empty for a name that is unknown or came before; it is dereferenced next, hence ASSERT.
        ASSERT_TRUE(found);
        const TWFparm& parm = *found.mapped();
        if (parm.IsText()) continue;
        EXPECT_GE(std::stod(text), parm.min());
        EXPECT_LE(std::stod(text), parm.max());
        EXPECT_TRUE(std::stod(text) != parm.GetDouble() || name == "Settings.Simulator.Model");
      }
    }
  }
}

TEST(StartFiles, TheProgramLoadsThemAndWhatIsThereStays) {
  const TemporaryFolder folder;
  folder.write("Options.par", "Options.EnableDryer=0\r\n");
  ASSERT_TRUE(sim::prepare(12));
  EXPECT_THAT(folder.read("host.conf"), testing::HasSubstr("\nservo_access_code = SIMU\n"));

  const ParameterCatalogue catalogue;
  TWFparm::Load();
  // The 0 written above, before prepare ran, is still there.
  EXPECT_EQ(Parm("Options.EnableDryer").GetInt(), 0);
  EXPECT_EQ(Parm("Settings.Simulator.Model").GetInt(), 12);
  EXPECT_EQ(Parm("Motion.PressureRoll.Kspeed").GetDouble(), 1.426);
  EXPECT_EQ(Parm("InkSet.Color%d.ColorIndex", 7).GetInt(), 8);
  EXPECT_EQ(Parm("InkSet.Color%d.InkWaveform", 0).Format(TWFparm::forFile), "Simulated A.wf");
  // The position is a whole number and one step of it is 25.4 / 3600, about 0.007, so the
  // tolerance covers one step but not two.
  EXPECT_NEAR(Parm("Motion.Carriage.CappingPosition").GetInt() * 25.4 / 3600, sim::Machine(12).value("x"),
              0.01);
}

TEST(StartFiles, EachDictionaryIsTakenByItsDevice) {
  // The node belongs to the bench's machine, so the shared pointer gets a deleter that does
  // nothing.
  struct Driver : TWFdrv {
    explicit Driver(sim::Node& node) : TWFdrv("Device", 1) {
      device = std::make_shared<NodeDevice>(std::shared_ptr<sim::Node>(&node, [](sim::Node*) {}));
    }
    using TWFdrv::Download;
    using TWFdrv::DownloadDictionary;
  };
  // By what their names hold; all others are for a servo drive.
  const std::tuple<const char*, int, const char*> devices[] = {
      {"VX3-U", 8, "14"},  {"VX3-W", 8, "15"},   {"-X-", 12, "0:11"}, {"-Z-", 12, "0:1"}, {"-Wp-", 12, "0:8"},
      {"-Ws-", 12, "0:6"}, {"-BH-", 12, "0:15"}, {"-SC-", 12, "1:7"}, {"", 12, "0:12"},
  };
  const TemporaryFolder folder;
  ASSERT_TRUE(sim::prepare(0));
  int count = 0;
  for (const auto& [file, content] : sim::start_files(0)) {
    if (!file.starts_with("DeviceConfigs/")) continue;
    SCOPED_TRACE(file);
    // The first row that fits decides, so the row for all other names must stay last.
    const auto& [part, model, place] = *std::ranges::find_if(
        devices, [&name = file](const auto& row) { return name.find(std::get<0>(row)) != name.npos; });
    MachineBench bench(model);
    // The differences come first, while the fresh bench's device has not yet had the file.
    EXPECT_EQ(Driver(bench.machine.device(place)).DownloadDictionary(file, Driver::Download::differences), 0);
    EXPECT_EQ(Driver(bench.machine.device(place)).DownloadDictionary(file), 0);
    if (file.find("-X-") != file.npos && file.ends_with(".ccr")) {
      bench.time.pass(10);
      EXPECT_EQ(bench.read(place, 0x3008, 15), 0b110) << "both limit switches are closed";
      // Driving to below zero adds bit 0 to the two limit switches: 0b110 becomes 0b111.
      bench.spin(place, -100);
      ASSERT_TRUE(bench.time.pass_until([&] { return bench["x"] < 0; }));
      EXPECT_EQ(bench.read(place, 0x3008, 15), 0b111) << "the home switch";
    }
    ++count;
  }
  // Without the count, a changed folder name would skip every file and still pass.
  EXPECT_EQ(count, 40);
}

}  // namespace
