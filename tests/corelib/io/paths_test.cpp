#include "corelib/io/paths.h"

#include <gmock/gmock.h>

#include "support/host/temporary_folder.h"

namespace io = tw::io;
using std::filesystem::copy_options;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class Paths : public testing::Test {
 protected:
  TemporaryFolder folder_;
};

TEST_F(Paths, TellFilesFromFolders) {
  folder_.write("Data/a.par", "1");
  struct Case {
    const char* path;
    bool exists, is_file, is_folder;
  };
  for (const Case& c : {
           Case{"Data", true, false, true},
           Case{"C:\\data\\A.PAR", true, true, false},
           Case{"Data/b.par", false, false, false},
           Case{"Z:/Data", false, false, false},
           Case{"", false, false, false},
       }) {
    SCOPED_TRACE(c.path);
    EXPECT_EQ(io::exists(c.path), c.exists);
    EXPECT_EQ(io::is_regular_file(c.path), c.is_file);
    EXPECT_EQ(io::is_directory(c.path), c.is_folder);
    EXPECT_EQ(io::directory_exists(c.path), c.is_folder);
  }
}

TEST_F(Paths, JoinWithOneSlash) {
  EXPECT_EQ(io::join_paths("C:/Data", "a.par").string(), "C:/Data/a.par");
  EXPECT_EQ(io::join_paths("C:\\Data\\", "a.par").string(), "C:\\Data\\a.par");
  EXPECT_EQ(io::join_paths("Data", "/a.par").string(), "Data/a.par");
  EXPECT_EQ(io::join_paths("", "a.par").string(), "a.par");
  EXPECT_EQ(io::join_paths("Data", "").string(), "Data");
}

TEST_F(Paths, TakeWideText) {
  folder_.write("Média Ω/ä.par", "1");
  const std::wstring media = L"Média Ω";
  EXPECT_TRUE(io::directory_exists(media));
  EXPECT_TRUE(io::is_regular_file(io::Path(media) / L"ä.par"));
  EXPECT_EQ(io::join_paths(media, L"ä.par").wstring(), L"Média Ω/ä.par");
}

TEST_F(Paths, CreateFolders) {
  EXPECT_TRUE(io::create_directories("C:\\Media\\Profiles"));
  EXPECT_FALSE(io::create_directories("Media/Profiles"));
  EXPECT_TRUE(io::directory_exists("media/profiles"));
  EXPECT_FALSE(io::create_directories("Z:/Media"));

  EXPECT_TRUE(io::create_path("Media", "a/b/c"));
  EXPECT_TRUE(io::create_path("Media", "a/b/c"));
  EXPECT_TRUE(io::directory_exists("Media/a/b/c"));
  EXPECT_TRUE(io::create_path("Media", ""));

  folder_.write("Media/file", "");
  EXPECT_FALSE(io::create_path("Media/file/below"));
  EXPECT_FALSE(io::create_path("Media/file"));
}

TEST_F(Paths, CopyAndRename) {
  folder_.write("new", "new");
  folder_.write("old", "old");
  EXPECT_FALSE(io::copy_file("new", "old"));
  EXPECT_TRUE(io::copy_file("new", "old", copy_options::skip_existing));
  EXPECT_EQ(folder_.read("old"), "old");
  EXPECT_TRUE(io::copy_file("new", "C:\\OLD", copy_options::overwrite_existing));
  EXPECT_EQ(folder_.read("old"), "new");
  EXPECT_TRUE(io::copy_file("new", "third"));
  EXPECT_FALSE(io::copy_file("missing", "fourth"));

  folder_.write("fresh", "fresh");
  EXPECT_TRUE(io::rename("fresh", "old"));
  EXPECT_EQ(folder_.read("old"), "fresh");
  EXPECT_FALSE(io::rename("fresh", "old"));
}

TEST_F(Paths, Remove) {
  folder_.write("Data/a", "");
  EXPECT_FALSE(io::remove("Data"));
  EXPECT_TRUE(io::remove("Data/a"));
  EXPECT_FALSE(io::remove("Data/a"));

  folder_.write("Data/b", "");
  EXPECT_TRUE(io::remove_all("Z:/"));
  EXPECT_TRUE(io::remove_all(""));
  EXPECT_TRUE(io::exists("Data/b"));
  EXPECT_TRUE(io::remove_all("Data"));
  EXPECT_FALSE(io::exists("Data"));
  EXPECT_TRUE(io::remove_all("Data"));
}

TEST_F(Paths, ListAFolder) {
  folder_.write("Data/a.par", "");
  folder_.write("Data/Old/b.par", "");
  folder_.write("Data/..\\..\\secret", "");
  std::filesystem::create_directory_symlink("..", folder_.path() / "Data/Old/up");

  io::PathList list{"left over"};
  EXPECT_TRUE(io::list_directory("C:/Data", list));
  EXPECT_THAT(list, UnorderedElementsAre("C:/Data/a.par", "C:/Data/Old"));

  // A folder is entered whether or not the filter takes it.
  const auto is_file = [](const io::Path& path) { return io::is_regular_file(path); };
  EXPECT_TRUE(io::list_directory("data/", list, is_file, true));
  EXPECT_THAT(list, UnorderedElementsAre("data/a.par", "data/Old/b.par"));

  int visits = 0;
  EXPECT_FALSE(io::for_each_entry("Data", [&](const io::Path&) { return ++visits == 0; }));
  EXPECT_EQ(visits, 1);

  for (const char* no_folder : {"missing", "Data/a.par", "Z:/", ""}) {
    EXPECT_FALSE(io::list_directory(no_folder, list)) << no_folder;
    EXPECT_THAT(list, IsEmpty());
  }

  EXPECT_TRUE(io::for_each_entry("Data", io::remove_all, {}, true))
      << "a visitor may remove what it is given";
  EXPECT_TRUE(io::list_directory("Data", list));
  EXPECT_THAT(list, IsEmpty());
}

TEST_F(Paths, KnowTheirParents) {
  EXPECT_TRUE(io::is_parent_of("data", "C:\\data\\a.par"));
  EXPECT_TRUE(io::is_parent_of("C:/data/", "data"));
  EXPECT_TRUE(io::is_parent_of("/", "data"));
  EXPECT_FALSE(io::is_parent_of("data", "database"));
  EXPECT_FALSE(io::is_parent_of("data", "data/../other"));
  EXPECT_FALSE(io::is_parent_of("data/a", "data"));
  EXPECT_FALSE(io::is_parent_of("Z:/", "data"));
}

TEST_F(Paths, SayHowMuchSpaceIsLeft) {
  const io::SpaceInfo space = io::space("C:/");
  EXPECT_GT(space.capacity, 0u);
  EXPECT_EQ(space.used, space.capacity - space.free);
  EXPECT_THROW((void)io::space("Z:/"), std::filesystem::filesystem_error);
}

TEST_F(Paths, PutTheWorkingFolderBack) {
  folder_.write("Data/a.par", "");
  const io::Path before = io::current_path();
  {
    const io::CurrentPathGuard guard;
    EXPECT_TRUE(io::set_current_path("C:\\data"));
    EXPECT_TRUE(io::exists("a.par"));
    EXPECT_FALSE(io::set_current_path("missing"));
  }
  EXPECT_EQ(io::current_path(), before);
}
