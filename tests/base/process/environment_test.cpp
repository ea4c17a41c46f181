#include "base/process/environment.h"

#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

namespace {

using Variables = std::map<std::string, std::string>;

TEST(EnvironmentTest, FileAddsWhatIsNotSet) {
  const std::string path = testing::TempDir() + "/environment_test.env";
  std::ofstream(path) << "\uFEFFA=0\n# comment\n\n"
                         "export A=1\r\n"
                         " B = \"two words\" \n"
                         "C='it''s'\n"
                         "D=x=\"y\"\n"
                         "E=\n"
                         "SET=file\n"
                         "no value\n"
                         "BAD NAME=1\n"
                         "=1\n"
                         "xray.location.asset=/geo";
  Environment environment(Variables{{"SET", "process"}, {"EMPTY", ""}});
  EXPECT_TRUE(environment.LoadFile(path));
  EXPECT_TRUE(environment.LoadFile(path + ".missing"));
  EXPECT_EQ(environment.LoadFile("/usr").error().Text, "read /usr: Is a directory");
  EXPECT_EQ(environment.All(), (Variables{{"A", "1"},
                                          {"B", "two words"},
                                          {"C", "it''s"},
                                          {"D", "x=\"y\""},
                                          {"E", ""},
                                          {"EMPTY", ""},
                                          {"SET", "process"},
                                          {"xray.location.asset", "/geo"}}));
  std::filesystem::remove(path);
}

TEST(EnvironmentTest, NamesFoldersAndDatabase) {
  Environment environment(Variables{{"TOLVI_BIN_FOLDER", ""}});
  EXPECT_EQ(environment.GetBinFolderPath(), "bin");
  EXPECT_EQ(environment.GetLogFolder(), std::filesystem::temp_directory_path() / "korvo-test-log");
  EXPECT_EQ(environment.GetDBFolderPath(),
            std::filesystem::canonical("/proc/self/exe").parent_path().string());
  environment.Set("TOLVI_DB_FOLDER", "/data/");
  EXPECT_EQ(environment.GetDBPath(), "/data/tolvi.db");

  for (const char* type : {"pg", " Postgres ", "POSTGRESQL"})
    EXPECT_TRUE(Environment(Variables{{"TOLVI_DB_TYPE", type}}).IsPostgres()) << type;
  for (const char* type : {"", "sqlite", "mysql"})
    EXPECT_FALSE(Environment(Variables{{"TOLVI_DB_TYPE", type}}).IsPostgres()) << type;
}

TEST(EnvironmentTest, CopiesTheProcess) {
  EXPECT_EQ(Environment::OfProcess().Get("PATH"), std::getenv("PATH"));
  EXPECT_FALSE(Environment::OfProcess().Find("surely unset"));
}

}  // namespace
