// All that another program sends over one link. The input's first byte tells which end of the link we are.
#include "frameworklib/core/app.h"
#include "frameworklib/core/exchange/share.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "frameworklib/core/upward.h"
#include "fuzz/fuzz_target.h"
#include "fuzz/peer.h"
#include "fuzz/sample_parameters.h"

namespace {

using enum TWFlinkHeader::Type;

// Plays one end of a link against a peer that sends the fuzzed bytes, then uses the parameters
// that the messages may have changed. The lowest bit of the first byte picks the role, and RunLink
// turns the role into a TWFlink with or without requests. The exported variables and parameters,
// like the peer, are members, so they live on from one input to the next. The role constants are
// of type char, so that adding one to a string puts a single byte in front of it, a NUL for the
// owner.
constexpr char owner = 0, subscriber = 1;
constexpr int widget = 77;

// The header goes out as its raw bytes in memory, and its length field stays as the caller filled
// it in.
std::string Message(const TWFlinkHeader& header, std::string_view rest = {}) {
  return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(rest);
}

std::string Message(const TWFlinkHeader& header, const TWFlinkPayload& payload) {
  return Message(header, std::string_view(payload.data(), payload.size()));
}

// Sets the length that the plain Message leaves alone. The field has 16 bits, so a text has to
// stay below 65536 bytes to be described correctly.
std::string TextMessage(std::uint64_t handle, std::string_view text) {
  return Message({.type = parmText, .length = static_cast<std::uint16_t>(text.size()), .handle = handle},
                 text);
}

class Exchange : public FuzzTarget {
 public:
  Exchange() {
    // Being static, the list can be named in the lambda without a capture, and it outlives this
    // object. An index other than 77 yields null.
    static TWFsubscriberList widgetSubscribers;
    Upward.widgetSubscribers = [](int index) { return index == widget ? &widgetSubscribers : nullptr; };
    TWFshare::ExportWidget("Button", widget);
    flag_.Init("Flag", true);
    speed_.Init("Speed", false);
    // A.Number0 is exported with false and the others with true, so the seeds reach both kinds.
    for (TWFparm& parm : parameters_.all) TWFshare::ExportParm(parm.name(), parm, parm.name() != "A.Number0");
  }

 private:
  std::vector<std::string> Seeds() override {
    const auto variable = [](const TWFshvar& wanted) {
      return Message({.type = subscribeVariable, .handle = 5},
                     TWFlinkName{wanted.name, wanted.typeCode, wanted.size, wanted.writable}.Encode());
    };
    const std::string ready = Message({.type = linkReady});
    const std::string press = Message({.type = widgetFlag, .flag = 1, .handle = widget});
    std::vector<std::string> seeds = {
        owner + variable(flag_) + variable(speed_) + ready +
            Message({.type = value, .handle = 1, .content = 1}),
        owner + Message({.type = linkName}, TWFlinkName{"rip"}.Encode()) +
            Message({.type = subscribeWidget, .handle = 3}, TWFlinkName{"Button"}.Encode()) + ready + press,
        subscriber + Message({.type = variableHandle, .handle = 2, .content = 9}) +
            Message({.type = value, .handle = 2, .content = 1}) +
            Message({.type = widgetHandle, .handle = widget, .content = 4}) + press +
            Message({.type = refused, .content = errorObjectNotFound}, TWFlinkName{"Speed"}.Encode())};
    // Each sample parameter gives two seeds, one per role. The text is the parameter's own display
    // form, so it fits the description that is sent with it.
    for (const TWFparm& parm : parameters_.all) {
      const std::string text = TextMessage(1, parm.Format(TWFparm::forDisplay));
      seeds.push_back(owner + Message({.type = describeParm}, TWFlinkName{parm.name()}.Encode()) + ready +
                      text);
      seeds.push_back(subscriber +
                      Message({.type = parmDescription, .handle = 1}, EncodeDescription(parm.Describe())) +
                      Message({.type = parmHandle, .handle = 1, .content = 8}) + text);
    }
    return seeds;
  }

  bool Read(std::string_view bytes) override {
    if (TakeByte(bytes) & subscriber) {
      // The mirror still holds what an earlier input did to it, so it is set up anew before the
      // link uses it.
      mirror_.InitText("", "", nullptr, 0);
      RunLink(bytes, {{"Parm", &mirror_, true}, {"Speed", &mirroredSpeed_, true}, {"Button", widget, true}});
      Use(mirror_);
      // The second Use covers the default value, which may also have come from the peer's
      // description.
      mirror_.ResetToDefault();
      Use(mirror_);
      return true;
    }
    const std::string answer = RunLink(bytes, {});
    for (TWFparm& parm : parameters_.all) Use(parm);
    // A peer that heard nothing, or whose first byte heard is a refusal, marks the input as
    // uninteresting.
    return !answer.empty() && answer[0] != refused;
  }

  /// As the subscriber when there are requests, else as the owner. Returns what the peer was told.
  std::string RunLink(std::string_view bytes, const std::vector<TWFlinkRequest>& requests) {
    TWFsocket socket;
    // The peer sends the whole input before the link starts to run, so Run finds the bytes on
    // their way.
    Require(socket.Connect("peer", "127.0.0.1", peer_.Port(), 1, false) && peer_.Tell(bytes),
            "the peer connects");
    (requests.empty() ? TWFlink(socket, "peer", std::make_shared<TWFlink::NextNotice>())
                      : TWFlink(socket, "peer", requests))
        .Run();
    socket.Close();
    return peer_.Heard();
  }

  // Members are built in this order and destroyed in reverse, so the application is there before
  // the parameters and variables and outlives them.
  TWFapp app_;
  SampleParameters parameters_;
  TWFvar<bool> flag_;
  TWFvar<double> speed_, mirroredSpeed_;
  TWFparm mirror_;
  Peer peer_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Exchange>();
}
