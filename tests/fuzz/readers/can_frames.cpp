// The frames that reach the CANopen master while it transfers an object. The input's first byte is the
// object's size, and has the highest bit for writing; each frame then is its identifier in two bytes, its
// size and kind in one, and eight bytes.
//
// One master serves all inputs, and gets the frames on the thread that waits for the object: to change
// threads costs more than all the rest.
#include <algorithm>
#include <atomic>
#include <thread>

#include "fuzz/fuzz_target.h"
#include "platform/can/canopen_master.h"
#include "platform/clock.h"

namespace {

using namespace plat::canopen;
using plat::CanResult;

constexpr int node = 5;
constexpr std::uint8_t writing = 0x80;

/// Takes all that is sent, and says nothing.
class SilentPort : public plat::CanPort {
 public:
  /// `starts` counts how often the nodes were told to start.
  explicit SilentPort(std::atomic<int>& starts) : starts_(starts) {}

 private:
  bool set_bit_rate(int) override { return true; }
  bool start() override { return true; }
  void stop() override {}
  int wait_descriptor() const override { return -1; }
  CanResult write(const plat::CanFrame& frame) override {
    if (frame.id == 0) ++starts_;
    return CanResult::done;
  }
  CanResult read(plat::CanFrame&) override { return CanResult::empty; }

  std::atomic<int>& starts_;
};

std::string Frame(int function, std::initializer_list<std::uint8_t> data) {
  const int id = function + node;
  std::string frame{static_cast<char>(id), static_cast<char>(id >> 8), static_cast<char>(data.size())};
  frame.append(data.begin(), data.end()).resize(11);
  return frame;
}

class CanFrames : public FuzzTarget {
 public:
  CanFrames() {
    clock_.on_wait([this] { Pass(); });
    Require(master_.start({}) == Status::ok, "the master starts");
  }

 private:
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
    Begin(static_cast<Supervision::Kind>(request & 1));
    frames_ = bytes;
    std::vector<std::uint8_t> object(std::max(request & ~writing, 1));
    const TransferResult result = request & writing ? master_.write(node, {0x1008, 0}, object)
                                                    : master_.read(node, {0x1008, 0}, object);
    Require(result.size <= object.size(), "no more is read than there is room for");
    while (!frames_.empty()) PassFrame();
    PassTime();
    if (result.status != Status::ok) {
      // The next transfer would begin with this question.
      const std::string refusal = Frame(0x580, {0x80, 0x00, 0x10, 0, 0, 0, 0, 0});
      frames_ = refusal;
      Require(master_.search(node) == Status::ok, "the node is found again");
    }

    Inbox& inbox = master_.inbox();
    while (const auto pdo = inbox.next_pdo())
      Require(pdo->node == node && pdo->number == 1, "the object is known");
    while (const auto emergency = inbox.next_emergency())
      Require(emergency->node == node, "the node is known");
    while (inbox.next_event() || inbox.next_sync()) {
    }
    return result.status == Status::ok;
  }

  /// The network starts anew, with one node.
  void Begin(Supervision::Kind kind) {
    static_cast<void>(master_.remove_node(node));
    const Supervision supervision{kind, std::chrono::minutes(1), 3};
    Require(master_.add_node(node, supervision) == Status::ok &&
                master_.define_pdo(node, Master::Direction::from_node, 1, 0x180 + node, 8) == Status::ok &&
                master_.command(Command::start, Master::every_node) == Status::ok,
            "the network starts");
    // What the master sends leaves on a thread of its own, which must not fall far behind.
    constexpr int mostBehind = 16;
    for (++starts_; starts_ - startsSent_ > mostBehind;)
      std::this_thread::sleep_for(std::chrono::microseconds(50));
  }

  /// In place of waiting.
  void Pass() { frames_.empty() ? PassTime() : PassFrame(); }

  void PassFrame() {
    plat::CanFrame frame{.id = TakeByte(frames_)};
    frame.id |= TakeByte(frames_) << 8;
    const std::uint8_t kind = TakeByte(frames_);
    frame.size = std::min<std::uint8_t>(kind & 0x0F, 8);
    frame.extended = kind & 0x10;
    frame.remote = kind & 0x20;
    std::ranges::copy(Take(frames_, frame.data.size()), frame.data.begin());
    if (kind & 0x40) link_.on_fault(BusEvent::frames_lost);
    link_.on_frame(frame);
  }

  /// Every answer and sign of life is overdue then.
  void PassTime() { link_.on_tick(Clock::now() + std::chrono::hours(1)); }

  plat::TestClock clock_;
  int starts_ = 0;
  std::atomic<int> startsSent_ = 0;
  Master master_{std::make_unique<SilentPort>(startsSent_)};
  /// A cast of the old kind is the only one that reaches a private base.
  Link::Owner& link_ = (Link::Owner&)master_;
  std::string_view frames_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<CanFrames>();
}
