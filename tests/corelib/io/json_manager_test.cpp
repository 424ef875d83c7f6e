#include "corelib/io/json_manager.h"

#include <gtest/gtest.h>

#include "corelib/byte_fixtures.h"
#include "support/host/full_disk.h"
#include "support/host/temporary_folder.h"

namespace {

using tw::io::JsonManager;
using Texts = std::vector<std::string>;

JsonManager::Tree Defaults() {
  JsonManager::Tree tree, list;
  for (const char* item : {"12", "ä/\t\1"}) list.push_back({"", JsonManager::Tree(item)});
  tree.put("plc.path", "C:\\PLC");
  tree.add_child("plc.files", list);
  return tree;
}

TEST(JsonManager, CreatesAMissingFileAndNeverMerges) {
  const TemporaryFolder folder;
  EXPECT_EQ(JsonManager(Defaults(), "C:\\a.json").root(), Defaults());
  EXPECT_EQ(folder.read("a.json"),
            "{\r\n"
            "    \"plc\": {\r\n"
            "        \"path\": \"C:\\\\PLC\",\r\n"
            "        \"files\": [\r\n"
            "            \"12\",\r\n"
            "            \"ä\\/\\t\\u0001\"\r\n"
            "        ]\r\n"
            "    }\r\n"
            "}\r\n");
  const JsonManager again("a.json");
  EXPECT_EQ(again.get<std::string>("plc.path").value, "C:\\PLC");
  EXPECT_EQ(again.get<Texts>("plc.files").value, (Texts{"12", "ä/\t\1"}));
  EXPECT_EQ(again.get<Texts>("plc.path").failed, 0);
  EXPECT_EQ(again.get<Texts>("x").message, "Error while getting values for key 'x': No such node (x)");

  folder.write("old.json", "{\"n\": 1.50, \"name\": \"M\xFCller\"}");
  const JsonManager old(Defaults(), "old.json");
  EXPECT_EQ(old.get<std::string>("n").value, "1.50");
  EXPECT_EQ(old.get<std::string>("name").value, "Müller");
  const auto missing = old.get<std::string>("plc");
  EXPECT_EQ(missing.failed, 1);
  EXPECT_EQ(missing.message, "Error while getting value for key 'plc': No such node (plc)");
}

TEST(JsonManager, TellsWhyItCannotLoad) {
  const TemporaryFolder folder;
  const std::string unreadable = "Error: Unable to open the file for reading";
  EXPECT_EQ(ErrorOf([] { JsonManager("missing"); }), unreadable);
  EXPECT_EQ(ErrorOf([] { JsonManager(Defaults(), "C:\\"); }), unreadable);

  JsonManager manager(Defaults(), "a.json");
  std::filesystem::remove("a.json");
  EXPECT_EQ(manager.load().message, unreadable);
  EXPECT_EQ(manager.root(), Defaults());

  folder.write("a.json", "{\r\n\"a\": }");
  const auto result = manager.load();
  EXPECT_EQ(std::tie(result.error, result.value, result.message),
            std::make_tuple(1, false, "Error: <unspecified file>(2): expected value"));
  EXPECT_TRUE(manager.root().empty());

  folder.write("a.json", std::string(100'000, '['));
  EXPECT_EQ(manager.load().message, "Error: Nested too deeply");
  folder.write("a.json", R"({"a": "\"[)" + std::string(1000, '{') + R"("})");
  EXPECT_EQ(manager.load().message, "") << "a text may hold any number of them";
}

TEST(JsonManager, KeepsTheFileWhenItCannotSave) {
  const TemporaryFolder folder;
  const std::string unwritable = "Error: Unable to open the file for writing";
  EXPECT_EQ(JsonManager(Defaults()).save().message, unwritable);
  EXPECT_EQ(ErrorOf([] { JsonManager(Defaults(), "no/folder.json"); }), unwritable);

  JsonManager manager(Defaults(), "a.json");
  manager.root().put("more", "x");
  {
    const FullDisk disk(10);
    EXPECT_EQ(manager.save().error, 1);
  }
  manager.root().put("plc", "a value beside children");
  EXPECT_EQ(manager.save().message,
            "Error: <unspecified file>: ptree contains data that cannot be represented in JSON format");
  EXPECT_EQ(manager.to_string().message, "Error: Unable to convert the file to string");
  EXPECT_EQ(JsonManager("a.json").root(), Defaults());
}

TEST(JsonManager, UnquotesOnlyWhatJsonAllows) {
  const auto written = [](const std::string& value) {
    JsonManager::Tree tree;
    tree.put("7", value);
    return JsonManager(tree).to_string().value;
  };
  for (const std::string plain : {"12", "0", "0.50", "10.0", "true", "false", "null"}) {
    EXPECT_EQ(written(plain), "{\n    \"7\": " + plain + "\n}\n");
  }
  for (const std::string text : {"-5", "1e3", ".5", "1.", "1.2.3", "007", "00.5", "yes", "True", "", "1,"}) {
    EXPECT_EQ(written(text), "{\n    \"7\": \"" + text + "\"\n}\n");
  }
  EXPECT_EQ(written("say \"12"), "{\n    \"7\": \"say \\\"12\"\n}\n");
  EXPECT_NE(JsonManager(Defaults()).to_string().value.find(" 12,\n"), std::string::npos);
  EXPECT_EQ(JsonManager(JsonManager::Tree()).to_string().value, "{\n}\n");
}

}  // namespace
