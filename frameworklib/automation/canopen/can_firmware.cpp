#include "frameworklib/automation/canopen/can_firmware.h"

#include <fmt/format.h>

#include <memory>
#include <numeric>
#include <optional>
#include <vector>

#include "corelib/boot_protocol.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/bus/firmware_file.h"
#include "frameworklib/core/log/logger.h"

namespace {

namespace boot = tw::boot;
using plat::CanFrame;
using plat::CanResult;
using Bytes = std::vector<std::uint8_t>;
using Lines = std::vector<std::string>;

constexpr int bitsPerSecond = 500'000;
constexpr std::size_t queueSize = 1000;

constexpr boot::Limits limits;
constexpr int sendMs = 2'000;
/// The wait before the first frame, and after the last one until the new firmware has started.
constexpr int pauseMs = 5'000;

/// The byte that leads a line has this bit and the line's length, CR LF included; length 0 ends the data.
constexpr std::uint8_t lineMark = 0x80;
constexpr std::size_t longestLine = lineMark - 1 - 2;

constexpr std::uint8_t lineReceived = 'c';
constexpr std::uint8_t endAccepted = 'o';
constexpr std::uint8_t run = 'R';
constexpr std::uint8_t running = 'r';

/// Null when a step fails. Whatever was opened closes with the port.
[[nodiscard]] std::unique_ptr<plat::CanPort> VCI3_Open() {
  std::string error;
  if (auto port = plat::CanPort::open(error)) {
    port->size_queues(queueSize, queueSize);
    if (port->set_bit_rate(bitsPerSecond) && port->start()) return port;
    error = port->error_text();
  }
  TWFlogger::Printf(TheBus.LogChannel(), "VCI3_Open: %s", error.c_str());
  return nullptr;
}

[[nodiscard]] bool VCI3_SetFilter(plat::CanPort& port, std::uint32_t id) {
  port.stop();
  port.accept_only(id);
  return port.start();
}

[[nodiscard]] bool VCI3_SendMessage(plat::CanPort& port, std::uint32_t id,
                                    std::span<const std::uint8_t> bytes) {
  return port.write_within(boot::Frame(id, bytes), sendMs) == CanResult::done;
}

/// None when the time is over, frames were lost or the bus has a fault.
[[nodiscard]] std::optional<CanFrame> VCI3_RecvMessage(plat::CanPort& port, int ms) {
  CanFrame frame;
  const CanResult result = ms > 0 ? port.read_within(frame, ms) : CanResult::empty;
  if (result == CanResult::done) return frame;
  if (result != CanResult::overrun) {
    const std::string reason = result == CanResult::empty ? "timeout" : port.error_text();
    TWFlogger::Printf(TheBus.LogChannel(), "VCI3_RecvMessage: %s", reason.c_str());
  }
  return std::nullopt;
}

[[nodiscard]] bool DiscardReceived(plat::CanPort& port) {
  CanFrame frame;
  CanResult result = CanResult::done;
  while (result != CanResult::empty && result != CanResult::error) result = port.read(frame);
  return result == CanResult::empty;
}

[[nodiscard]] int RequestBootLoader(plat::CanPort& port, std::uint32_t node) {
  if (!VCI3_SetFilter(port, boot::fromFirmware + node)) return VCI3_FAILED;
  if (!VCI3_SendMessage(port, boot::toFirmware + node, boot::request)) return VCI3_FAILED;
  const auto answer = VCI3_RecvMessage(port, limits.confirmation);
  if (!answer) return VCI3_FAILED;
  return boot::ConfirmsRequest(*answer) ? VCI3_DONE : VCI3_REFUSED;
}

/// The talk with a node's boot loader, step by step. After a step that failed it is over.
class LoaderTalk {
 public:
  LoaderTalk(plat::CanPort& port, std::uint32_t node) : port_(port), node_(node) {}

  [[nodiscard]] bool Greet() {
    return VCI3_SetFilter(port_, boot::fromLoader + node_) && AwaitGreeting() && Send(boot::greeting) &&
           Send(boot::mode) && Expect({boot::mode}) && Expect({boot::ready}, limits.ready);
  }

  [[nodiscard]] bool SendLine(const std::string& line) {
    const std::string text = line + "\r\n";
    Bytes bytes(1 + text.size(), static_cast<std::uint8_t>(lineMark + text.size()));
    std::ranges::copy(text, bytes.begin() + 1);
    return SendSummed(bytes, lineReceived);
  }

  [[nodiscard]] bool SendEnd(std::size_t lineCount) {
    Bytes bytes{lineMark};
    for (const int shift : {0, 8, 16, 24}) bytes.push_back(static_cast<std::uint8_t>(lineCount >> shift));
    return SendSummed(bytes, endAccepted);
  }

  [[nodiscard]] bool RunFirmware() { return Send(run) && Expect({running}); }

 private:
  [[nodiscard]] bool AwaitGreeting() {
    const boot::Deadline deadline(limits.greeting);
    while (const auto frame = VCI3_RecvMessage(port_, deadline.MsLeft())) {
      if (boot::BeginsWith(*frame, {boot::greeting})) return true;
    }
    return false;
  }

  [[nodiscard]] bool Send(std::uint8_t command) {
    return VCI3_SendMessage(port_, boot::toLoader + node_, {&command, 1});
  }

  /// The loader answers with `receipt` and the sum of all that was sent this way.
  [[nodiscard]] bool SendSummed(std::span<const std::uint8_t> bytes, std::uint8_t receipt) {
    sum_ = static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), unsigned{sum_}));
    for (std::size_t sent = 0; sent < bytes.size(); sent += sizeof(CanFrame::data)) {
      if (!VCI3_SendMessage(port_, boot::toLoader + node_, bytes.subspan(sent))) return false;
    }
    return Expect({receipt, sum_});
  }

  [[nodiscard]] bool Expect(std::initializer_list<std::uint8_t> bytes, int ms = limits.answer) {
    const auto answer = VCI3_RecvMessage(port_, ms);
    return answer && boot::BeginsWith(*answer, bytes);
  }

  plat::CanPort& port_;
  const std::uint32_t node_;
  std::uint8_t sum_ = 0;
};

[[nodiscard]] int VCI3_Download(plat::CanPort& port, std::string_view name, std::uint32_t node,
                                const Lines& lines, bool requestBootLoader) {
  TWFauto_SetProgressText(fmt::format("Updating {}...", name));
  // The last point at which the end of the program leaves the node with its firmware.
  if (TheBus.stopRequest.wait(pauseMs) || !DiscardReceived(port)) return VCI3_FAILED;
  if (requestBootLoader) {
    if (const int result = RequestBootLoader(port, node); result != VCI3_DONE) return result;
  }

  LoaderTalk loader(port, node);
  if (!loader.Greet()) return VCI3_FAILED;
  std::size_t sent = 0;
  for (const std::string& line : lines) {
    if (!loader.SendLine(line)) return VCI3_FAILED;
    TWFauto_SetProgressText(fmt::format("Updating {}... {}%", name, 100 * ++sent / lines.size()));
  }
  return loader.SendEnd(lines.size()) && loader.RunFirmware() ? VCI3_DONE : VCI3_FAILED;
}

}  // namespace

bool VCI3_CanSend(const std::string& path) {
  return ACC_ReadFirmware(path, longestLine, TheBus.LogChannel()).has_value();
}

int VCI3_UpdateFirmware(std::string_view name, int node, const std::string& path, bool requestBootLoader) {
  const auto lines = ACC_ReadFirmware(path, longestLine, TheBus.LogChannel());
  if (!lines) return VCI3_FAILED;
  auto port = VCI3_Open();
  if (!port) return VCI3_FAILED;
  const int result = VCI3_Download(*port, name, static_cast<std::uint32_t>(node), *lines, requestBootLoader);
  port.reset();
  if (result == VCI3_DONE) TheBus.stopRequest.wait(pauseMs);
  return result;
}
