// The web server for bench/http, which says what is measured.
//   http_bench serve              the status during a job, and ten events a second; prints its port
//   http_bench follow PORT COUNT  so many readers of the event stream
//   http_bench records            ten years of jobs and events, into the working folder

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/http/event_stream.h"
#include "frameworklib/http/server.h"
#include "model/records/printed_jobs.h"
#include "model/words/ink_channels.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"
#include "platform/network/socket.h"
#include "platform/threads/wait.h"
#include "ten_years.h"
#include "web/machine/jobs.h"

namespace {

/// The newest job of the working folder is being printed, with six inks.
int Serve() {
  TWFapp app;
  app.xmlAuthDisabled = 1;
  LoadPrintJobs();
  if (GetPrintJobs().empty()) return 1;
  CurrentJobRecord.set(GetPrintJobs().back());
  MachineState = MachineStateCode::ready;
  JobState = JobStateCode::printing;
  InkChannelCount = 6;
  for (int channel = 0; channel < InkChannelCount; ++channel) {
    InkChannelColour[channel] = 1;
    InkChannelWaveform[channel].set("Simulated A.wf");
  }

  TWF_HTTP_XJ_Status status;
  status.Register("/json/status", levelNone, 0);
  if (!StartWebServer("/", 0)) return 1;
  std::printf("%d\n", WebServerPort());
  std::fflush(stdout);
  for (int event = 0;; ++event) {
    SSE_PublishChannel(0, "{ \"event\": " + std::to_string(event) + " }");
    plat::sleep_ms(100);
  }
}

int Follow(int port, int count) {
  std::vector<std::unique_ptr<plat::TcpSocket>> readers;
  constexpr std::string_view request = "GET /sse HTTP/1.1\r\n\r\n";
  for (int i = 0; i < count; ++i) {
    auto& reader = readers.emplace_back(std::make_unique<plat::TcpSocket>());
    if (reader->connect({.address = 0x7f000001, .port = port}, 10'000) != 0) return 1;
    if (reader->send(std::as_bytes(std::span(request))).size != request.size()) return 1;
  }
  std::puts("following");
  std::fflush(stdout);
  // What arrives fits into the sockets' own buffers between two rounds.
  std::vector<std::byte> buffer(65'536);
  for (;;) {
    for (const auto& reader : readers) {
      if (reader->receive(buffer).kind != plat::Transfer::data) return 1;
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view mode = argc > 1 ? argv[1] : "";
  if (mode == "serve") return Serve();
  if (mode == "follow" && argc == 4) return Follow(std::atoi(argv[2]), std::atoi(argv[3]));
  if (mode == "records") return WriteTenYearsOfRecords() ? 0 : 1;
  return 2;
}
