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

/// The errors that the exchange raises. The first says that a link's queue was full and messages were lost,
/// the second that a client has lost its peer.
inline constexpr int errorQueueOverrun = 904;
inline constexpr int errorConnectionLost = 905;

/// An object that programs share: a parameter, a variable, or a widget of the main panel, given by its id.
using TWFlinkObject = std::variant<TWFparm*, TWFshvar*, int>;

/// An object of a peer that a client asks for.
struct TWFlinkRequest {
  std::string name;      ///< the peer's name for the object
  TWFlinkObject target;  ///< the object of this program that mirrors the peer's
  bool write;            ///< this program wants to change the peer's object
};

/// One connection between two programs, from the first message to the end of its subscriptions. The
/// connecting end asks for objects, and the accepting end offers them. From then on each end tells the other
/// when such an object changes. The thread that calls Run receives and answers, and a second thread sends
/// what is queued.
class TWFlink {
 public:
  /// The time on plat::ticks_ms() from which on the operator may be told again that a peer does not read what
  /// this program sends. All links of a listener share this time. Otherwise somebody who opens hundreds of
  /// links could cause as many notices.
  using NextNotice = plat::Shared<std::int64_t>;

  /// Makes the accepting end. `name` stands for the peer until the peer tells its own name.
  TWFlink(TWFsocket& socket, std::string name, std::shared_ptr<NextNotice> nextNotice);
  ~TWFlink();
  /// Makes the connecting end. `requests` must outlast the link.
  TWFlink(TWFsocket& socket, std::string name, const std::vector<TWFlinkRequest>& requests);

  /// Serves the connection until it breaks, and then ends all subscriptions. The caller has to close the
  /// socket afterwards.
  void Run();

  // The following functions are for any thread.
  /// Returns true when the peer follows an object of this program.
  [[nodiscard]] bool IsFollower() const { return isFollower_; }
  /// Returns true when this link must not be ended to make room for others. At most 100 links at a time have
  /// this right, and only links whose peers follow something.
  [[nodiscard]] bool KeepsItsPlace() const { return keepsItsPlace_; }
  /// Returns the time at which the peer has last sent something, on plat::ticks().
  [[nodiscard]] std::int64_t HeardAt() const { return heardAt_; }

 private:
  /// The body of the sending thread. A client first sends its requests. Then each queued message is sent.
  void SenderThread();
  /// Asks the peer for all objects that the client wants. Returns false when the connection has broken.
  bool SendRequests();
  // Send and SendBytes return false when the connection has broken. Each call sends its bytes in one piece,
  // so that nothing from the link's other thread gets in between.
  bool Send(const TWFlinkHeader& header, const TWFlinkPayload* payload = nullptr);
  bool SendBytes(std::span<const std::byte> bytes);

  void MessageLoop();
  /// Waits for a message and does what its type asks for. Returns false when the connection has broken.
  bool ReceiveMessage();
  /// Answers a peer that wants to follow a variable of this program. The variable's name follows `header`.
  /// Returns false when the connection has broken.
  bool AnswerVariableRequest(TWFlinkHeader header);
  /// Answers a peer that wants to follow a parameter of this program. The parameter's name follows `header`.
  /// Returns false when the connection has broken.
  bool AnswerParmRequest(TWFlinkHeader header);
  /// Answers a peer that wants to follow a widget of this program. The widget's name follows `header`.
  /// Returns false when the connection has broken.
  bool AnswerWidgetRequest(TWFlinkHeader header);
  /// Tells the peer by the code `error` why its request is refused. `header` and `payload` are those of the
  /// request, and go back to the peer. Returns false when the connection has broken.
  bool Refuse(TWFlinkHeader header, int error, const TWFlinkPayload& payload);

  /// Makes the peer a subscriber of the object that mirrors the peer's own object. From then on changes that
  /// are made here go to the peer. `header` is the message by which the peer has allowed such changes.
  template <class T>
  void SubscribeOwner(const TWFlinkHeader& header);
  /// Receives the description of a peer's parameter, which follows `header`, and applies it to the parameter
  /// that mirrors the peer's. Returns false when the connection has broken.
  bool TakeParmDescription(const TWFlinkHeader& header);
  /// Receives the new text of a parameter, which follows `header`, and sets the parameter. Returns false when
  /// the connection has broken.
  bool TakeParmText(const TWFlinkHeader& header);
  /// Fills `target` with what the peer sends, and looks after the queue during the wait. Returns false when
  /// the connection has broken.
  bool Read(std::span<char> target);
  /// Logs a message that makes no sense. The link can go on, because the message was read to its end.
  void PassOver(const TWFlinkHeader& header);

  /// Makes the peer a subscriber of an object of this program. `peerHandle` is the number by which the peer
  /// knows the object. Returns false when the object has no room for another subscriber or is a widget that
  /// no panel has.
  bool Subscribe(TWFlinkObject object, std::uint64_t peerHandle);
  void EndSubscriptions();
  /// Reports lost messages. The link becomes ready when the client has asked for all its objects. The first
  /// call after that also queues the changes that the peer has missed before. Called after each message, and
  /// every half second while nothing arrives.
  void LookAfterQueue();
  /// Reports when the queue has lost messages.
  void ReportOverrun();
  /// Queues the present value of the object if the peer has missed a change. Waits while the queue has no
  /// room.
  void SendMissed(TWFlinkObject object);

  /// Returns the handle by which the peer is to name an object of this program.
  std::uint64_t IssueHandle(TWFlinkObject object);
  /// Returns the object of this program that the peer names by `handle`. Returns nothing when this link has
  /// not given out the handle, or the object is of another kind than `T`.
  template <class T>
  [[nodiscard]] std::optional<T> Find(std::uint64_t handle) const;
  /// Does the same as Find, but finds only an object that mirrors one of the peer's objects. So it finds
  /// nothing at the accepting end.
  template <class T>
  [[nodiscard]] std::optional<T> FindMirror(std::uint64_t handle) const;

  /// The peer's subscription to an object of this program.
  struct Subscription {
    TWFlinkObject object;
    std::uint64_t peerHandle;  ///< the number by which the peer knows the object
    bool operator==(const Subscription&) const = default;
  };

  TWFsocket& socket_;
  /// The name of the link in the log and in errors. A client also sends this name to its peer.
  std::string name_;
  const std::vector<TWFlinkRequest>* requests_ = nullptr;  ///< null at the accepting end
  const std::shared_ptr<NextNotice> nextNotice_;           ///< null at the connecting end
  const std::shared_ptr<TWFlinkQueue> queue_ = std::make_shared<TWFlinkQueue>();

  // The following members are for the receiving thread.
  /// The objects that the peer may name. An object's handle is its place in this list, counted from 1. Only a
  /// widget's handle is the widget's id. At the connecting end the list begins with the objects that mirror
  /// the peer's, in the order of `requests_`.
  std::vector<TWFlinkObject> issued_;
  std::vector<Subscription> subscriptions_;
  /// True when LookAfterQueue has queued what the peer had missed while the client was still asking for its
  /// objects.
  bool missedSent_ = false;

  plat::Shared<std::int64_t> heardAt_;  ///< when the peer has last sent something, on plat::ticks()
  plat::Shared<bool> keepsItsPlace_ = false;
  plat::Shared<bool> isFollower_ = false;
};
