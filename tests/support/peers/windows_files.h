#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/processes/process.h"
#include "support/host/temporary_folder.h"

/// Files in the formats of Windows, as Debian's tools make them. Each function answers the file's bytes.
namespace windows_files {

/// Runs commands on `source`, which they find as the file "in". The last one is to write the file "out".
inline std::string made_by(const std::vector<std::vector<std::string>>& commands, const std::string& source) {
  const TemporaryFolder folder;
  folder.write("in", source);
  for (const auto& command : commands) {
    std::string output;
    const plat::RunResult result = plat::run(command, {"", {}, [&](char c) { output += c; }});
    EXPECT_TRUE(result.succeeded()) << command[0] << ": " << output;
  }
  return folder.read("out");
}

/// A program without code, with the resources of a resource script.
inline std::string program_of(const std::string& script, bool has_64_bits = true) {
  const std::string tools = has_64_bits ? "/usr/bin/x86_64-w64-mingw32-" : "/usr/bin/i686-w64-mingw32-";
  return made_by({{tools + "windres", "--preprocessor=/bin/cat", "-J", "rc", "in", "in.o"},
                  {tools + "ld", "-s", "-e", "0", "in.o", "-o", "out.exe"},
                  {"/bin/mv", "out.exe", "out"}},
                 script);
}

/// `file_version` is "a,b,c,d"; the product's version is any text.
inline std::string program(const std::string& file_version, const std::string& product_version = "none",
                           bool has_64_bits = true) {
  return program_of(R"(1 RCDATA { "another resource" }
      1 VERSIONINFO FILEVERSION )" +
                        file_version + R"( PRODUCTVERSION 9,9,9,9 {
        BLOCK "StringFileInfo" {
          BLOCK "040704b0" { VALUE "ProductVersion", "German" }
          BLOCK "040904b0" {
            VALUE "Comments", "odd size"
            VALUE "ProductVersion", ")" +
                        product_version + R"("
          }
        }
      })",
                    has_64_bits);
}

/// An installer package. `more` are further elements of its product, such as properties.
inline std::string package(const std::string& version, const std::string& more = {}) {
  return made_by({{"/bin/mv", "in", "in.wxs"}, {"/usr/bin/wixl", "-o", "out", "in.wxs"}},
                 R"(<Wix xmlns="http://schemas.microsoft.com/wix/2006/wi">
      <Product Id="*" Name="Engine" Language="1033" Manufacturer="Maker" Version=")" +
                     version + R"("
               UpgradeCode="12345678-1234-1234-1234-123456789012">
        <Package InstallerVersion="200"/>
        <Directory Id="TARGETDIR" Name="SourceDir"/>)" +
                     more + "</Product></Wix>");
}

}  // namespace windows_files
