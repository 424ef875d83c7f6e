#include "upgrade/versions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <map>
#include <set>

#include "corelib/io/byte_view.h"
#include "support/peers/windows_files.h"
#include "upgrade/errors.h"
#include "upgrade/utils.h"

namespace {

using namespace tw::upgradelib::utils;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

/// What `read` answers or throws.
std::string outcome_of(const auto& read) {
  try {
    return read();
  } catch (const std::exception& error) {
    return error.what();
  }
}

std::string product_version() {
  return outcome_of([] { return to_narrow(get_product_version(L"file")); });
}

std::string setup_version() {
  return outcome_of([] { return to_narrow(get_msi_file_version(L"file")); });
}

std::string property(const std::string& name) {
  return outcome_of([&] { return get_msi_property("file", name); });
}

class Versions : public testing::Test {
 protected:
  /// Of the whole file and each of its beginnings.
  std::set<std::string> outcomes_when_cut(const std::string& bytes, const auto& read) const {
    folder.write("file", bytes);
    std::set<std::string> outcomes;
    for (std::size_t cut = 0; cut <= bytes.size(); ++cut) {
      std::filesystem::resize_file("file", bytes.size() - cut);
      outcomes.insert(read());
    }
    return outcomes;
  }

  const TemporaryFolder folder;
};

TEST_F(Versions, ArePacked) {
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"1.2.3.4", 0x1203'0004},
      {" 1.2 beta", 0x1200'0000},
      {"10.0.19041.1", 0xEA61'0001},
      {"1.16.0.0", 0x1000'0000},
      {"v1.2", 0},
      {"1.70000.0.0", 0},
      {"4294967297.1", 0},
      {"", 0},
      {nullptr, 0},
  };
  for (const auto& [text, packed] : cases)
    EXPECT_EQ(parse_version(text), packed) << testing::PrintToString(text);
}

TEST_F(Versions, FollowATag) {
  const auto value_in = [&](const std::string& content) {
    folder.write("file", content);
    return find_value_after_tag("file", "Version ");
  };
  for (const char end : {'/', '\\', '"', '\'', '\r', '\n', '\t', '\0'}) {
    EXPECT_EQ(value_in(std::string("\0vERSION 1.4 b", 14) + end + "Version 2"), "1.4 b");
  }
  EXPECT_EQ(value_in("Version "), "");
  EXPECT_EQ(value_in("Version"), "");
  // The file is read in pieces of this size.
  for (const std::size_t before_end : {3, 8, 9}) {
    EXPECT_EQ(value_in(std::string((1 << 20) - before_end, 'x') + "Version 1.2"), "1.2");
  }
  EXPECT_EQ(find_value_after_tag("missing", "Version "), "");
  EXPECT_THROW((void)find_value_after_tag("file", nullptr), tw::upgradelib::UpgradeLibException);
  EXPECT_THROW((void)find_value_after_tag(".", "Version "), tw::upgradelib::UpgradeLibException);
}

TEST_F(Versions, AreReadFromProgramsHoweverTheyAreCut) {
  for (const bool has_64_bits : {true, false}) {
    const std::string program = windows_files::program("3,5,1730,65535", "0.0.51-beta", has_64_bits);
    EXPECT_THAT(outcomes_when_cut(program, setup_version),
                ElementsAre("3.5.1730.65535", "Failed to get MSI file version. Error code: 1006"));
    EXPECT_THAT(outcomes_when_cut(program, product_version),
                UnorderedElementsAre("0.0.51-beta", "Failed to get version info. Error code: 13",
                                     "Failed to get version info size. Error code: 1813"));
  }
}

TEST_F(Versions, MayBeMissingFromPrograms) {
  EXPECT_EQ(setup_version(), "Failed to get MSI file version. Error code: 2");

  // The program that a setup carries is not the setup.
  folder.write("file", windows_files::program_of(R"(1 RCDATA { "x" })") + windows_files::program("1,2,3,4"));
  std::wstring version = L"as it was";
  EXPECT_FALSE(get_file_version(L"file", version));
  EXPECT_EQ(version, L"as it was");

  folder.write("file", windows_files::program_of("1 VERSIONINFO FILEVERSION 1,2,3,4 {}"));
  EXPECT_TRUE(get_file_version(L"file", version));
  EXPECT_EQ(version, L"1.2.3.4");
  EXPECT_EQ(product_version(), "Failed to query product version. Error code: 1813");
}

TEST_F(Versions, PropertiesOfPackagesAreFoundByTheirExactNames) {
  const auto element = [](const std::string& name, const std::string& value) {
    return "<Property Id='" + name + "' Value='" + value + "'/>";
  };
  const std::string longest(255, 'x');
  folder.write("file",
               windows_files::package("2.1.0", element("Longest", longest) + element("Long", longest + 'x') +
                                                   element("Huge", std::string(70'000, 'y')) +
                                                   element("Last", "value")));
  const std::pair<const char*, std::string> cases[] = {
      {"ProductVersion", "2.1.0"},
      {"productversion", ""},
      {"x' OR `Property`='ProductVersion", ""},
      {"Longest", longest},
      {"Long", "Failed to retrieve string from MSI record."},
      {"Last", "value"},
  };
  for (const auto& [name, value] : cases) EXPECT_EQ(property(name), value) << name;
}

TEST_F(Versions, AreReadFromPackagesHoweverTheyAreCut) {
  EXPECT_THAT(outcomes_when_cut(windows_files::package("2.1.0"), [] { return property("ProductVersion"); }),
              ElementsAre("2.1.0", "Failed to open MSI database: file"));
}

TEST_F(Versions, AreReadFromPackagesWhoseTableOfSectorsOutgrowsTheHeader) {
  // 7 MB fill the header's list, and 8 MB more the first sector that continues it.
  folder.write("payload", std::string(16'000'000, 'x'));
  // The tool runs in a folder beside this one, and takes no absolute path.
  const std::string payload = "../" + folder.path().filename().string() + "/payload";
  folder.write("file",
               windows_files::package("2.1.0", "<Binary Id='Payload' SourceFile='" + payload + "'/>"));
  ASSERT_GT(std::filesystem::file_size("file"), 16'000'000);
  EXPECT_EQ(property("ProductVersion"), "2.1.0");
}

TEST_F(Versions, NoCircleInAPackageIsFollowedForEver) {
  const std::string sound = windows_files::package("2.1.0");
  const auto number_at = [&](std::size_t offset) { return tw::io::number_at(sound, offset, 4); };
  const auto sector = [](std::size_t number) { return (number + 1) * 512; };
  const std::uint32_t directory = number_at(48), top_entry = number_at(sector(directory) + 76);
  const std::string refused = "Failed to open MSI database: file";
  const struct {
    const char* circle;
    std::map<std::size_t, std::uint32_t> numbers;
    std::string outcome;
  } cases[] = {
      {"a list of the table's sectors that is not needed", {{68, 0}, {72, 0x5948'4000}, {1020, 0}}, "2.1.0"},
      {"one that is", {{44, 0x5948'4000}, {68, 0}, {1020, 0}}, refused},
      {"the directory's sectors", {{sector(number_at(76)) + 4 * directory, directory}}, refused},
      {"its entries", {{sector(directory) + 128 * top_entry + 72, top_entry}}, refused},
  };
  for (const auto& [circle, numbers, outcome] : cases) {
    std::string bytes = sound;
    for (const auto& [offset, number] : numbers) std::memcpy(&bytes.at(offset), &number, sizeof number);
    folder.write("file", bytes);
    EXPECT_EQ(property("ProductVersion"), outcome) << circle;
  }
}

}  // namespace
