// A file of parameters.
#include "frameworklib/core/data_files.h"
#include "fuzz/fuzz_target.h"
#include "fuzz/sample_parameters.h"

namespace {

// Loads the input as the parameter file and uses all sample parameters afterwards. One seed is
// written by the program itself; the other is made by hand and has forms such as an exponent and a
// byte beyond ASCII.
class ParameterFile : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    TWFparm::Load();
    TWFparm::SaveAll(true);
    return {folder.read("A.par"), "A.Choice=Yes\nA.Date=1.2.2025\nA.Number7=+1e9\nA.Number0=on\nA.Text=\xE9"};
  }

  bool Read(std::string_view bytes) override {
    // Keeps the thread that saves changes off the file.
    const auto lock = LockDataFiles();
    // Otherwise a parameter that this file does not mention would keep its value from the last
    // input.
    for (TWFparm& parm : parameters_.all) parm.ResetToDefault();
    folder.write("A.par", bytes);
    TWFparm::Load();
    for (TWFparm& parm : parameters_.all) Use(parm);
    return TWFparm::ReadFromFile("A.Text").has_value();
  }

  SampleParameters parameters_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<ParameterFile>();
}
