// The frames that reach the CANopen master while it transfers an object. The input's first byte is the
// object's size, and has the highest bit for writing; each frame then is its identifier in two bytes, its
// size and kind in one, and eight bytes.
#include <algorithm>
#include <utility>

#include "fuzz/fuzz_target.h"
#include "platform/can/canopen_master.h"

namespace {

using namespace plat::canopen;
using plat::CanResult;

constexpr int node = 5;
constexpr std::uint8_t writing = 0x80;

/// Silent until the master asks a node for something. Then it gives its frames and fails, which ends a
/// transfer that they have not ended.
class ScriptedPort : public plat::CanPort {
 public:
  ScriptedPort(std::string_view frames, plat::Event& ended) : frames_(frames), ended_(ended) {}

 private:
  bool set_bit_rate(int) override { return true; }
  bool start() override { return true; }
  void stop() override {}
  int wait_descriptor() const override { return asked_.wait_descriptor(); }

  CanResult write(const plat::CanFrame& frame) override {
    if (frame.id == 0x600 + node) asked_.set();
    return CanResult::done;
  }

  CanResult read(plat::CanFrame& frame) override {
    if (!asked_.is_set()) return CanResult::empty;
    if (frames_.empty()) {
      ended_.set();
      return CanResult::error;
    }
    frame = {.id = TakeByte(frames_)};
    frame.id |= TakeByte(frames_) << 8;
    const std::uint8_t kind = TakeByte(frames_);
    frame.size = std::min<std::uint8_t>(kind & 0x0F, 8);
    frame.extended = kind & 0x10;
    frame.remote = kind & 0x20;
    std::ranges::copy(Take(frames_, frame.data.size()), frame.data.begin());
    return kind & 0x40 ? CanResult::overrun : CanResult::done;
  }

  std::string_view frames_;
  plat::Event& ended_;
  plat::Event asked_{plat::Event::Reset::manual};
};

std::string Frame(int function, std::initializer_list<std::uint8_t> data) {
  const int id = function + node;
  std::string frame{static_cast<char>(id), static_cast<char>(id >> 8), static_cast<char>(data.size())};
  frame.append(data.begin(), data.end()).resize(11);
  return frame;
}

class CanFrames : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    const auto answer = [](std::uint8_t command, std::uint8_t number = 0) {
      return Frame(0x580, {command, 0x08, 0x10, 0, number, 0, 0, 0});
    };
    const std::string others = Frame(0x180, {1, 2, 3}) + Frame(0x080, {0x10, 0x81, 0x11, 1, 2, 3, 4, 5}) +
                               Frame(0x700, {0x85}) + Frame(0x700, {0}) + Frame(0x080 - node, {});
    return {'\x04' + others + answer(0x43, 7), '\x10' + answer(0x41, 10) + answer(0x00) + answer(0x19),
            '\x04' + answer(0x41, 10) + answer(0x00), '\x82' + answer(0x60) + others,
            '\x89' + answer(0x60) + answer(0x20) + answer(0x30)};
  }

  bool Read(std::string_view bytes) override {
    const std::uint8_t request = TakeByte(bytes);
    plat::Event ended;
    Master master(std::make_unique<ScriptedPort>(bytes, ended));
    master.set_answer_limit(std::chrono::minutes(1));
    const Supervision supervision{static_cast<Supervision::Kind>(request & 1), std::chrono::minutes(1), 3};
    Require(master.start({}) == Status::ok && master.add_node(node, supervision) == Status::ok &&
                master.define_pdo(node, Master::Direction::from_node, 1, 0x180 + node, 8) == Status::ok &&
                master.command(Command::start, Master::every_node) == Status::ok,
            "the master starts");

    std::vector<std::uint8_t> object(std::max(request & ~writing, 1));
    const TransferResult result =
        request & writing ? master.write(node, {0x1008, 0}, object) : master.read(node, {0x1008, 0}, object);
    Require(result.size <= object.size(), "no more is read than there is room for");
    ended.wait();

    Inbox& inbox = master.inbox();
    while (const auto pdo = inbox.next_pdo())
      Require(pdo->node == node && pdo->number == 1, "the object is known");
    while (const auto emergency = inbox.next_emergency())
      Require(emergency->node == node, "the node is known");
    while (inbox.next_event() || inbox.next_sync()) {
    }
    return result.status == Status::ok;
  }
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<CanFrames>();
}
