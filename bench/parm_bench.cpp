// Finding a parameter by its full name among more than 3,000, beside a look-up in a std::unordered_map; and
// reading one through its handle, beside a read through a reference and one by name.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <deque>
#include <random>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "model/parameters.h"
#include "platform/clock.h"
#include "timings.h"

namespace {

// Together with std::equal_to<>, `is_transparent` lets the map be searched with a string_view.
// Otherwise each look-up would first build a std::string and the yardstick would be too slow.
struct Hash : std::hash<std::string_view> {
  using is_transparent = void;
};

struct Parameters {
  Parameters() {
    for (int i = 0; i < 3000; ++i) {
      // The number at the end keeps the names distinct: 25 gives "Settings1.Unit.Parameter25".
      const std::string name = "Settings" + std::to_string(i % 12) + ".Unit.Parameter" + std::to_string(i);
      // The map keeps the address of the new element. That holds because a deque does not move its
      // elements when it grows at the end; a vector would.
      byName[name] = &parms.emplace_back(name, 0, i, 0, TWFunbound<int>, 0, "%.0lf");
      asked.push_back(name);
    }
    // The fixed seed gives the same order in each run, and one that differs from the order of
    // creation.
    std::ranges::shuffle(asked, std::mt19937(1));
    (void)TWFparm::Load();
  }

  plat::TestClock clock;  // stands still, so that nothing is saved
  ParameterCatalogue catalogue;
  std::deque<TWFparm> parms;
  std::unordered_map<std::string, TWFparm*, Hash, std::equal_to<>> byName;
  std::vector<std::string> asked;
};

const Parameters& All() {
  static const Parameters all;
  return all;
}

template <class Find>
void FindEach(benchmark::State& state, Find find) {
  const Parameters& all = All();
  std::size_t next = 0;
  for (auto _ : state) {
    // Keeps the compiler from dropping a look-up whose result nobody uses.
    benchmark::DoNotOptimize(find(all, std::string_view(all.asked[next])));
    if (++next == all.asked.size()) next = 0;
  }
}

void UnorderedMap(benchmark::State& state) {
  // The result needs no check against end(), as `asked` holds only names that were put into the
  // map.
  FindEach(state, [](const Parameters& all, std::string_view name) { return all.byName.find(name)->second; });
}
BENCHMARK(UnorderedMap);

void FindByName(benchmark::State& state) {
  FindEach(state, [](const Parameters&, std::string_view name) { return &TWFparm::FindByName(name); });
}
BENCHMARK(FindByName);

template <class Read>
void ReadOne(benchmark::State& state, Read read) {
  // Makes sure that the parameters are loaded before the first read, outside the measured loop.
  All();
  for (auto _ : state) benchmark::DoNotOptimize(read());
}

void ReadByReference(benchmark::State& state) {
  // Needed although ReadOne does the same: the capture below looks the parameter up before ReadOne
  // is entered.
  All();
  ReadOne(state, [&parm = Parm("Motion.Carriage.JogSpeed")] { return parm.GetDouble(); });
}
BENCHMARK(ReadByReference);

void ReadByHandle(benchmark::State& state) {
  // Here the handle is made anew in each iteration, while ReadByReference looks its parameter up
  // once.
  ReadOne(state, [] { return Parm("Motion.Carriage.JogSpeed").GetDouble(); });
}
BENCHMARK(ReadByHandle);

void ReadByName(benchmark::State& state) {
  ReadOne(state, [] { return TWFparm::FindByName("Motion.Carriage.JogSpeed").GetDouble(); });
}
BENCHMARK(ReadByName);

}  // namespace

int main(int argc, char** argv) {
  const Timings times(argc, argv);
  ReportRatio("finding a parameter by name", times.Ns("FindByName"), "std::unordered_map",
              times.Ns("UnorderedMap"), "ns");
  ReportRatio("reading one through its handle", times.Ns("ReadByHandle"), "a reference",
              times.Ns("ReadByReference"), "ns");
}
