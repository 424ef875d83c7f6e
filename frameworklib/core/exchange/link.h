#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "frameworklib/core/exchange/link_queue.h"
#include "frameworklib/core/exchange/link_wire.h"
#include "frameworklib/core/socket.h"

class TWFparm;
class TWFshvar;

/// What the exchange raises: a link's queue was full and messages were lost; a client lost its peer.
inline constexpr int errorQueueOverrun = 904;
inline constexpr int errorConnectionLost = 905;

/// Something that programs subscribe to: a parameter, a variable, or a widget by its index.
using TWFlinkObject = std::variant<TWFparm*, TWFshvar*, int>;

/// What a client asks its peer for, and the object here that mirrors it.
struct TWFlinkRequest {
  std::string name;
  TWFlinkObject target;
  bool write;  ///< changes made here go to the peer
};

/// One connection between two programs, from the first message to the end of its subscriptions. The thread
/// that runs it reads and answers; a second one sends what is queued.
class TWFlink {
 public:
  /// When, in ms of the clock, the operator may be told again that peers of a listener don't read. Anybody
  /// can open such links by the hundred.
  using NextNotice = plat::Shared<std::int64_t>;

  /// The end that accepted the connection; its name holds until the peer gives one.
  TWFlink(TWFsocket& socket, std::string name, std::shared_ptr<NextNotice> nextNotice);
  ~TWFlink();
  /// The end that connected.
  TWFlink(TWFsocket& socket, std::string name, const std::vector<TWFlinkRequest>& requests);

  /// Returns when the connection has broken, with no subscription left. The caller closes the socket.
  void Run();

  // Any thread.
  /// The peer follows something here.
  [[nodiscard]] bool IsFollower() const { return isFollower_; }
  /// True for the first links whose peers follow something: they are never ended to make room for others.
  [[nodiscard]] bool KeepsItsPlace() const { return keepsItsPlace_; }
  /// When the peer has last sent something, in ticks.
  [[nodiscard]] std::int64_t HeardAt() const { return heardAt_; }

 private:
  void SenderThread();
  bool SendRequests();
  /// False when the connection broke. Header and payload stay together on the wire.
  bool Send(const TWFlinkHeader& header, const TWFlinkPayload* payload = nullptr);
  bool SendBytes(std::span<const std::byte> bytes);

  void MessageLoop();
  // What arrives. Each is false when the link can't go on.
  bool ReceiveMessage();
  bool AnswerVariableRequest(TWFlinkHeader header);
  bool AnswerParmRequest(TWFlinkHeader header);
  bool AnswerWidgetRequest(TWFlinkHeader header);
  bool Refuse(TWFlinkHeader header, int error, const TWFlinkPayload& payload);
  /// Takes the peer's handle for the object that ours mirrors: from now on our changes go there.
  template <class T>
  void SubscribeOwner(const TWFlinkHeader& header);
  bool TakeParmDescription(const TWFlinkHeader& header);
  bool TakeParmText(const TWFlinkHeader& header);
  bool Read(std::span<char> target);
  /// Logs a message that makes no sense. It was read whole, and the link goes on.
  void PassOver(const TWFlinkHeader& header);

  /// Makes the peer a subscriber of our object. False when the object takes no more.
  bool Subscribe(TWFlinkObject object, std::uint64_t peerHandle);
  void EndSubscriptions();
  void LookAfterQueue();
  void ReportOverrun();
  /// Queues what the peer lacks of the object, as soon as there is room.
  void SendMissed(TWFlinkObject object);

  /// The handle by which the peer is to name our object.
  std::uint64_t IssueHandle(TWFlinkObject object);
  /// Our object of that kind and handle; none unless this link gave the handle out.
  template <class T>
  [[nodiscard]] std::optional<T> Find(std::uint64_t handle) const;
  /// As Find, but only among our objects that mirror the peer's.
  template <class T>
  [[nodiscard]] std::optional<T> FindMirror(std::uint64_t handle) const;

  struct Subscription {
    TWFlinkObject object;
    std::uint64_t peerHandle;
    bool operator==(const Subscription&) const = default;
  };

  TWFsocket& socket_;
  std::string name_;
  const std::vector<TWFlinkRequest>* requests_ = nullptr;  ///< null at the accepting end
  const std::shared_ptr<NextNotice> nextNotice_;           ///< null at the connecting end
  const std::shared_ptr<TWFlinkQueue> queue_ = std::make_shared<TWFlinkQueue>();

  // Of the receiving thread.
  std::vector<TWFlinkObject> issued_;  ///< the mirrors first; a handle is the place here, counted from 1
  std::vector<Subscription> subscriptions_;
  bool missedSent_ = false;

  plat::Shared<std::int64_t> heardAt_;  ///< in ticks
  plat::Shared<bool> keepsItsPlace_ = false;
  plat::Shared<bool> isFollower_ = false;
};
