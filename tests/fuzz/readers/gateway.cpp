// All that a gateway sends over its two connections. The input is: how many commands go well, how many
// replies follow, those replies, and then the process data. After the replies either all goes well again or,
// with the highest bit of their count, the connection ends.
#include "frameworklib/automation/gateway/gateway.h"

#include "frameworklib/automation/board.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "fuzz/bus_target.h"

void RunThread(IOB204_GATEWAY&);
template struct ThreadOf<IOB204_GATEWAY, &IOB204_GATEWAY::CallbackThread>;

namespace {

constexpr std::uint8_t node = 8;
/// As status it means "ready", and it serves as an object's length and a block's number.
constexpr std::uint8_t goodValue = 3;

std::string BytesOf(const auto& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

std::string GoodReplies(int count) {
  std::string replies;
  while (count-- > 0) replies += BytesOf(IOB_REPLY{.value = goodValue});
  return replies;
}

std::string Reply(const auto& data) {
  return GoodReplies(1).replace(offsetof(IOB_REPLY, data), sizeof data, BytesOf(data));
}

/// With one message of that size, which has `start` after its header and zeros after that.
std::string Packet(IOB_MESSAGE code, std::size_t size, std::initializer_list<std::uint8_t> start = {}) {
  std::string message =
      BytesOf(IOB_HEADER{code, static_cast<std::uint8_t>(size)}).append(start.begin(), start.end());
  message.resize(size);
  return BytesOf(static_cast<std::uint16_t>(size)) + message;
}

class Gateway : public BusTarget {
 public:
  Gateway() { app.commandLine.Parse({"-no_heartbeat"}); }

 private:
  std::vector<std::string> Seeds() override {
    const std::string input = Packet(RD_PDO_OBJECT, IOB_PDO::size, {0, 0, node, 1, 0, 0, 42});
    std::string timed;
    for (int i = 0; i < 55; ++i)
      timed += Packet(RD_PDO_OBJECT, IOB_TIMED_PDO::size, {0, 0, node, 1, 0, 0, 42});
    const std::string lineFailure = Packet(LCAN_STATE_CHANGED, IOB_LINE_STATE::size,
                                           {0, 0, 0, 0, 0, 0, 1, 0, 0, 0, IOB_STATUS::lineFailed});
    const std::string details = Reply(IOB_ERROR_DETAILS{{1002, 0x400, 0x40}, node, 0, 0, {}});
    const std::string noReplies(2, '\0');
    std::vector<std::string> seeds = {
        noReplies + timed,
        noReplies + input + Packet(HEARTBEAT, IOB_HEARTBEAT::size) +
            Packet(BRIDGE_STATE_CHANGED, IOB_BRIDGE_STATE::size, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8}) +
            Packet(EMCY_OBJECT, IOB_EMERGENCY::size, {0, 0, node, 0, 0, 0, 0, 0, 0x10, 0x81}) +
            Packet(RD_PDO_OBJECT, IOB_BLOCK_WORDS::size, {0, iobBlockLine, goodValue, iobAllPdos, 1}),
        // The second node of the scan does not answer, and the gateway is asked why.
        std::string{4, 3} + BytesOf(IOB_REPLY{.result = 1}) + Reply(IOB_STATUS{{IOB_STATUS::lineFailed, 0}}) +
            details + input};
    // One of these is the reply to the first question after the start.
    for (char good = 10; good < 30; good += 4) {
      seeds.push_back(std::string{good, 4} + details + details + details + details + input + lineFailure);
    }
    return seeds;
  }

  bool Read(std::string_view bytes) override {
    constexpr std::uint8_t ends = 0x80, countBits = 7;
    std::string replies = GoodReplies(TakeByte(bytes) % 32);
    const std::uint8_t count = TakeByte(bytes);
    replies += Take(bytes, (count & countBits) * sizeof(IOB_REPLY));
    if (!(count & ends)) replies += GoodReplies(64);

    ResetBus();
    BoardDriver board("Board", "tarn_iob:1->can0:8");
    TheBus.SetGatewayNodes(1, 0, {0, node});
    const auto block = std::make_shared<IOB_FB_PID>();
    block->Attach(1, "Dancer");
    commands_.Prepare(replies);
    processData_.Prepare(bytes);

    IOB204_GATEWAY& gateway = *TheBus.Gateway(1);
    const bool connected = gateway.Initialize() == IOB204_GATEWAY::ready;
    if (connected) {
      gateway.SetOperational();
      RunThread(gateway);
    }
    EndBus();
    static_cast<void>(block->UpdateDisplay());
    return connected && board.device->rxPdos[0].latest != 0;
  }

  FieldDevice commands_{50'000}, processData_{50'001};
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Gateway>();
}
