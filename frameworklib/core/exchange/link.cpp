#include "frameworklib/core/exchange/link.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include <fmt/format.h>

#include "frameworklib/core/app.h"
#include "frameworklib/core/exchange/share.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/core/upward.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "platform/threads/thread.h"

namespace {

/// The time in ms after which a link without traffic looks again whether its queue has lost messages.
constexpr int idleMs = 500;

/// The number of links that are never ended to make room for others. Without this limit, peers that follow
/// something could take all connections that the listener can have.
constexpr int mostKeptLinks = 100;
std::atomic<int> keptLinks = 0;  ///< the links that keep their places just now

/// The shortest time in ms between two notices to the operator. Such a notice says that a peer does not read
/// what this program sends.
constexpr std::int64_t noticePeriodMs = 60'000;

/// Makes one function object of several lambdas, one for each kind of TWFlinkObject, for std::visit.
template <class... F>
struct Cases : F... {
  using F::operator()...;
};
template <class... F>
Cases(F...) -> Cases<F...>;

/// Returns the peers that follow this object; null for a widget that no panel has.
TWFsubscriberList* SubscribersOf(TWFlinkObject object) {
  return std::visit(Cases{[](int widget) -> TWFsubscriberList* {
                            const auto find = Upward.widgetSubscribers.load();
                            return find ? find(widget) : nullptr;
                          },
                          [](auto* named) { return &named->subscribers; }},
                    object);
}

/// Returns the handle of a widget, which is the widget's id.
constexpr std::uint64_t WidgetHandle(int widget) {
  return static_cast<std::uint32_t>(widget);
}

}  // namespace

TWFlink::TWFlink(TWFsocket& socket, std::string name, std::shared_ptr<NextNotice> nextNotice)
    : socket_(socket), name_(std::move(name)), nextNotice_(std::move(nextNotice)), heardAt_(plat::ticks()) {}

TWFlink::TWFlink(TWFsocket& socket, std::string name, const std::vector<TWFlinkRequest>& requests)
    : socket_(socket), name_(std::move(name)), requests_(&requests) {
  for (const TWFlinkRequest& request : requests) issued_.push_back(request.target);
}

TWFlink::~TWFlink() {
  if (keepsItsPlace_) --keptLinks;
}

void TWFlink::Run() {
  socket_.SetNoDelay(true);
  // A peer that loses its power does not close the connection. This option lets the system find out that the
  // peer is gone. Otherwise the peer's subscriptions would stay for ever.
  socket_.SetKeepAlive(true);
  // From now on a read that gets nothing ends after `idleMs`. So this thread can report lost messages, and
  // queue changes that the peer has missed, even while the peer is silent (see LookAfterQueue).
  socket_.SetReceiveTimeout(idleMs);
  plat::Thread sender("TWFshare send", plat::Priority::normal, [this] { SenderThread(); });

  MessageLoop();

  // End and Interrupt make the sending thread end. The destructor of `sender` waits for that end.
  queue_->End();
  socket_.Interrupt();
  EndSubscriptions();
}

// Sending.

void TWFlink::SenderThread() {
  // Only a client has requests. At the accepting end `requests_` is null.
  if (!requests_ || SendRequests()) {
    TWFlinkQueue::Message message;
    while (queue_->Take(message) && SendBytes(std::span(message.bytes).first(message.length))) {
    }
  }
  queue_->End();  // the receiving thread may be waiting for room in the queue
}

bool TWFlink::SendRequests() {
  const TWFlinkPayload ownName =
      TWFlinkName{.name = std::string(plat::cut(name_, TWFlinkName::maxLinkLength))}.Encode();
  if (!Send({.type = TWFlinkHeader::linkName}, &ownName)) return false;

  for (std::size_t i = 0; i < requests_->size(); ++i) {
    const TWFlinkRequest& request = (*requests_)[i];
    TWFlinkName name{.name = request.name, .write = request.write};
    // By this handle the peer will name `request.target`, the object of this program. The handle is the
    // object's place in `issued_`, counted from 1. `issued_` lists the objects that the peer may name, and
    // the constructor has filled it in the order of the requests.
    TWFlinkHeader header{.handle = i + 1};
    if (const auto* variable = std::get_if<TWFshvar*>(&request.target)) {
      header.type = TWFlinkHeader::subscribeVariable;
      name.typeCode = (*variable)->typeCode;
      name.size = (*variable)->size;
    } else if (const int* widget = std::get_if<int>(&request.target)) {
      header.type = TWFlinkHeader::subscribeWidget;
      header.handle = WidgetHandle(*widget);  // a widget is named by its id instead
    } else {
      // This type asks for the parameter's description, and also to follow the parameter.
      header.type = TWFlinkHeader::describeParm;
    }
    const TWFlinkPayload payload = name.Encode();
    if (!Send(header, &payload)) return false;
  }

  // This message tells the peer that it was asked for all objects. Until now both ends have only asked and
  // answered. From now on they tell each other of each change.
  if (!Send({.type = TWFlinkHeader::linkReady})) return false;
  queue_->SetReady();
  return true;
}

bool TWFlink::Send(const TWFlinkHeader& header, const TWFlinkPayload* payload) {
  std::array<std::byte, sizeof(TWFlinkHeader) + sizeof(TWFlinkPayload)> bytes;
  std::memcpy(bytes.data(), &header, sizeof header);
  if (!payload) return SendBytes(std::span(bytes).first(sizeof header));
  std::memcpy(bytes.data() + sizeof header, payload->data(), payload->size());
  return SendBytes(bytes);
}

bool TWFlink::SendBytes(std::span<const std::byte> bytes) {
  if (socket_.Write(bytes)) return true;
  // Half a message may have been sent, and the peer could not find the beginning of the next one. So the
  // receiving thread has to end as well.
  socket_.Interrupt();
  return false;
}

// Receiving.

void TWFlink::MessageLoop() {
  while (ReceiveMessage()) LookAfterQueue();
}

bool TWFlink::Read(std::span<char> target) {
  while (!target.empty()) {
    // An exact read would wait until `target` is full. But at its time-out it would lose what has arrived.
    const int count = socket_.Read(std::as_writable_bytes(target), /*exact=*/false);
    if (count < 0) return false;
    // Nothing has arrived for `idleMs`. This thread also looks after the messages that go to the peer.
    if (count == 0) LookAfterQueue();
    // When there are too many links, this time helps the listener to choose which one it ends.
    if (count > 0) heardAt_ = plat::ticks();
    target = target.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

void TWFlink::PassOver(const TWFlinkHeader& header) {
  TWFlogger::Printf(socket_.channel(), "bad message %d from %s", header.type, name_.c_str());
}

bool TWFlink::ReceiveMessage() {
  std::array<char, sizeof(TWFlinkHeader)> bytes;
  if (!Read(bytes)) return false;
  auto header = std::bit_cast<TWFlinkHeader>(bytes);
  // A message can press a button, and so begin a motion. That needs a mandate, which the arrival of the
  // message gives.
  const TWFmandate::Scope scope{TWFmandate()};

  switch (header.type) {
    case TWFlinkHeader::linkName: {
      TWFlinkPayload payload;
      if (!Read(payload)) return false;
      // A client keeps its own name for the link.
      if (!requests_) name_ = plat::cut(TWFlinkName::Decode(payload).name, TWFlinkName::maxLinkLength);
      return true;
    }
    case TWFlinkHeader::subscribeVariable:
      return AnswerVariableRequest(header);
    case TWFlinkHeader::describeParm:
      return AnswerParmRequest(header);
    case TWFlinkHeader::subscribeWidget:
      return AnswerWidgetRequest(header);

    case TWFlinkHeader::variableHandle:
      SubscribeOwner<TWFshvar*>(header);
      return true;
    case TWFlinkHeader::parmDescription:
      return TakeParmDescription(header);
    case TWFlinkHeader::parmHandle:
      SubscribeOwner<TWFparm*>(header);
      return true;
    case TWFlinkHeader::widgetHandle:
      // The lowest 16 bits of `content` are the id of the peer's widget. They are enough, because a panel has
      // only 2048 widgets. The other bits have no meaning.
      header.content = static_cast<std::uint16_t>(header.content);
      SubscribeOwner<int>(header);
      return true;
    case TWFlinkHeader::refused: {
      TWFlinkPayload payload;
      if (!Read(payload)) return false;
      TWFlogger::Printf(socket_.channel(), "link error! (%s)", TWFlinkName::Decode(payload).name.c_str());
      return true;
    }

    case TWFlinkHeader::value:
      if (const auto variable = Find<TWFshvar*>(header.handle)) {
        // Assign tells no subscriber of the new value, so the value does not go back to the peer.
        (*variable)->Assign(&header.content);
      } else {
        PassOver(header);
      }
      return true;
    case TWFlinkHeader::parmText:
      return TakeParmText(header);
    case TWFlinkHeader::widgetFlag:
      if (const auto widget = Find<int>(header.handle)) {
        // The panel carries out the command of the widget. The flag, which is 1 for a press and 0 for a
        // release, becomes the command's argument.
        TWFapp::PostPanelUpdate(*widget, header.flag);
      } else {
        PassOver(header);
      }
      return true;
    case TWFlinkHeader::linkReady:
      queue_->SetReady();
      return true;
    default:
      // `done` needs no answer. A message of a type that this program does not know is ignored too.
      return true;
  }
}

bool TWFlink::AnswerVariableRequest(TWFlinkHeader header) {
  TWFlinkPayload payload;
  if (!Read(payload)) return false;
  const TWFlinkName wanted = TWFlinkName::Decode(payload);

  TWFshvar* const variable = TWFshare::FindSharedVariable(wanted.name);
  if (!variable) return Refuse(header, errorObjectNotFound, payload);
  if (wanted.typeCode != variable->typeCode) return Refuse(header, errorObjectTypeMismatch, payload);
  if (wanted.write && !variable->writable) return Refuse(header, errorObjectBadAccess, payload);
  // The peer becomes a subscriber before it gets the value, so it misses no change in between. Subscribe
  // fails when the variable has no room for another subscriber.
  if (!Subscribe(variable, header.handle)) return Refuse(header, errorObjectBadAccess, payload);

  // `header` goes back as the answer, because its `handle` tells the peer which object is meant. The type
  // `done` says that the peer now follows the variable, but cannot change it. For a variable that can be
  // changed, the peer also gets a handle in `content`, by which its messages are to name the variable.
  header.type = TWFlinkHeader::done;
  if (variable->writable) {
    header.type = TWFlinkHeader::variableHandle;
    header.content = IssueHandle(variable);
  }
  if (!Send(header)) return false;
  // A link becomes ready when the client has asked for all its objects. Before that, only a message with
  // `force` reaches the peer. The variable's other subscribers get the value once more, which does no harm.
  // If this link's queue has no room for the value now, SendMissed waits for room.
  variable->subscribers.QueueValue(*variable, /*force=*/true);
  SendMissed(variable);
  return true;
}

bool TWFlink::AnswerParmRequest(TWFlinkHeader header) {
  TWFlinkPayload payload;
  if (!Read(payload)) return false;

  TWFparm* const parm = TWFshare::FindExportedParm(TWFlinkName::Decode(payload).name);
  if (!parm) return Refuse(header, errorObjectNotFound, payload);
  // The peer becomes a subscriber before it gets the value, so it misses no change in between. Subscribe
  // fails when the parameter has no room for another subscriber.
  if (!Subscribe(parm, header.handle)) return Refuse(header, errorObjectBadAccess, payload);

  // `header` goes back with both answers, because its `handle` tells the peer which object is meant.
  header.type = TWFlinkHeader::parmDescription;
  const TWFlinkPayload description = EncodeDescription(parm->Describe());
  if (!Send(header, &description)) return false;

  // The answer `done` says that the peer now follows the parameter, but cannot change it. A peer that has
  // asked for the right to change it gets the same answer, and is not refused. For a parameter that can be
  // changed, the peer gets a handle instead, by which its messages are to name the parameter.
  header.type = TWFlinkHeader::done;
  if (parm->exportWritable) {
    header.type = TWFlinkHeader::parmHandle;
    header.content = IssueHandle(parm);
  }
  if (!Send(header)) return false;
  // A link becomes ready when the client has asked for all its objects. Before that, only a message with
  // `force` reaches the peer. The parameter's other subscribers get the present text once more, which does no
  // harm. If this link's queue has no room for the text now, SendMissed waits for room.
  parm->subscribers.QueueParmText(*parm, /*force=*/true);
  SendMissed(parm);
  return true;
}

bool TWFlink::AnswerWidgetRequest(TWFlinkHeader header) {
  TWFlinkPayload payload;
  if (!Read(payload)) return false;

  const auto widget = TWFshare::FindExportedWidget(TWFlinkName::Decode(payload).name);
  // SubscribersOf returns null when there is no panel that has the widget.
  if (!widget || !SubscribersOf(*widget)) return Refuse(header, errorObjectNotFound, payload);
  // The lowest 32 bits of the handle are the id of the peer's widget. The other bits have no meaning.
  // Subscribe fails when the widget has no room for another subscriber.
  if (!Subscribe(*widget, static_cast<std::uint32_t>(header.handle))) {
    return Refuse(header, errorObjectBadAccess, payload);
  }

  // `header` goes back as the answer, because its `handle` tells the peer which object is meant. `content` is
  // the handle by which the peer's messages are to name the widget. No value follows, because the messages
  // about a widget tell only presses and releases.
  header.type = TWFlinkHeader::widgetHandle;
  header.content = IssueHandle(*widget);
  return Send(header);
}

bool TWFlink::Refuse(TWFlinkHeader header, int error, const TWFlinkPayload& payload) {
  header.type = TWFlinkHeader::refused;
  header.content = static_cast<std::uint64_t>(error);
  return Send(header, &payload);
}

template <class T>
void TWFlink::SubscribeOwner(const TWFlinkHeader& header) {
  const auto mirror = FindMirror<T>(header.handle);
  if (!mirror) return PassOver(header);
  Subscribe(*mirror, header.content);
}

bool TWFlink::TakeParmDescription(const TWFlinkHeader& header) {
  TWFlinkPayload payload;
  if (!Read(payload)) return false;
  const auto parm = FindMirror<TWFparm*>(header.handle);
  const auto description = DecodeDescription(payload);
  if (parm && description) {
    (*parm)->ApplyDescription(*description);
  } else {
    // The message was read to its end above. PassOver only writes into the log that it made no sense.
    PassOver(header);
  }
  return true;
}

bool TWFlink::TakeParmText(const TWFlinkHeader& header) {
  // A text that is too long is also read to its end, because the next message begins there. `length` has 16
  // bits, so no text takes more than 64 KiB.
  std::string text(header.length, '\0');
  if (!Read(text)) return false;
  // Find accepts only a parameter that the peer may change.
  const auto parm = Find<TWFparm*>(header.handle);
  if (parm && text.size() <= parmTextSize) {
    // `notify` is off, so that the text does not go back to the peer from which it has come. Other peers that
    // follow the parameter would not get the text either. But at present the program has no parameter that
    // one peer may change and others follow.
    (*parm)->SetText(DecodeLinkText(text), {.notify = false});
    // The control that shows a parameter has the same id as the parameter.
    TWFapp::PostPanelUpdate(TWFpanelPost::refreshControl, (*parm)->id());
  } else {
    // PassOver only writes into the log that the message made no sense.
    PassOver(header);
  }
  return true;
}

// Subscriptions and handles.

bool TWFlink::Subscribe(TWFlinkObject object, std::uint64_t peerHandle) {
  // A peer may repeat a request. That adds no second subscription.
  const Subscription subscription{object, peerHandle};
  if (std::ranges::find(subscriptions_, subscription) != subscriptions_.end()) return true;
  TWFsubscriberList* const subscribers = SubscribersOf(object);
  if (!subscribers) return false;
  if (!subscribers->AddSubscriber(queue_, peerHandle)) {
    TWFlogger::Printf(socket_.channel(), "too many subscribers, %s is refused", name_.c_str());
    return false;
  }
  subscriptions_.push_back(subscription);
  // When the listener needs room for a new link, it first ends the links whose peers follow nothing.
  isFollower_ = true;
  if (!keepsItsPlace_) {
    // Up to `mostKeptLinks` links whose peers follow something are never ended for a new one. Several links
    // may count themselves here at the same time. So each takes a place first, and gives it back when there
    // are too many.
    keepsItsPlace_ = ++keptLinks <= mostKeptLinks;
    if (!keepsItsPlace_) --keptLinks;
  }
  return true;
}

void TWFlink::EndSubscriptions() {
  for (const Subscription& subscription : subscriptions_) {
    // RemoveSubscriber removes only one subscription of this link. An object that the peer follows twice
    // stands in `subscriptions_` twice, so the function is called twice for that object.
    if (auto* const subscribers = SubscribersOf(subscription.object)) {
      subscribers->RemoveSubscriber(queue_.get());
    }
  }
}

void TWFlink::LookAfterQueue() {
  ReportOverrun();
  if (missedSent_ || !queue_->IsReady()) return;
  missedSent_ = true;
  // A change between a subscription and the moment when the link became ready was not sent. Without this loop
  // the peer would keep the old value until the object's next change.
  for (const Subscription& subscription : subscriptions_) SendMissed(subscription.object);
}

void TWFlink::SendMissed(TWFlinkObject object) {
  // Each of these functions returns false when the value has to be queued, but the queue has no room. Once
  // the link has ended, they all return true. A press of a widget that the peer has missed is not sent later,
  // so there is nothing to queue for a widget.
  const Cases isQueued{
      [this](TWFparm* parm) { return parm->subscribers.QueueMissedParmText(*parm, queue_.get()); },
      [this](TWFshvar* variable) { return variable->subscribers.QueueMissedValue(*variable, queue_.get()); },
      [](int /*widget*/) { return true; }};
  while (!std::visit(isQueued, object)) {
    // This thread also reports lost messages, so it goes on doing that while it waits for room.
    while (!queue_->AwaitRoom(idleMs)) ReportOverrun();
  }
}

void TWFlink::ReportOverrun() {
  if (!queue_->TakeOverrun()) return;
  // At the connecting end this program itself has chosen its peer. So the loss is an error.
  if (requests_) {
    TheApp->RaiseErrorText(errorQueueOverrun, name_);
    return;
  }
  // At the accepting end the peer can be anybody who reaches the port. So the loss is only a notice, which
  // does not stop the machine.
  TWFlogger::Printf(socket_.channel(), "queue overrun: %s does not read", name_.c_str());
  // All links of the listener share the time in `nextNotice_`. So the operator gets hardly more than one
  // notice a minute, however many peers do not read.
  const std::int64_t now = plat::ticks_ms();
  if (now < nextNotice_->load()) return;
  *nextNotice_ = now + noticePeriodMs;
  // The peer has chosen its name. '|' and control characters could begin a new line in the notice, and '"'
  // would end the quoted name too early. So all of them are removed. The bytes of letters beyond ASCII can be
  // negative as a `char`, and stay.
  std::string name = name_;
  std::erase_if(name, [](char c) { return c == '|' || c == '"' || (c >= 0 && c < ' '); });
  TheApp->RaiseNotice(errorQueueOverrun, fmt::format("{} \"{}\"", socket_.PeerAddress(), name));
}

std::uint64_t TWFlink::IssueHandle(TWFlinkObject object) {
  auto place = std::ranges::find(issued_, object);
  if (place == issued_.end()) place = issued_.insert(place, object);
  // A widget also has to be in the list, because Find accepts only objects of the list.
  if (const int* widget = std::get_if<int>(&object)) return WidgetHandle(*widget);
  return static_cast<std::uint64_t>(place - issued_.begin()) + 1;
}

/// Returns the object of this program that the peer names by `handle`. Returns nothing when the peer may not
/// name such an object, or when the object is of another kind than `T`.
template <class T>
std::optional<T> TWFlink::Find(std::uint64_t handle) const {
  if constexpr (std::is_same_v<T, int>) {
    // The handle of a widget is its id. The peer may name only the objects in `issued_`, so the widget has to
    // be among them.
    const auto widget = static_cast<int>(static_cast<std::uint32_t>(handle));
    if (std::ranges::find(issued_, TWFlinkObject(widget)) == issued_.end()) return std::nullopt;
    return widget;
  } else {
    // The handle of any other object is its place in `issued_`, counted from 1.
    if (handle == 0 || handle > issued_.size()) return std::nullopt;
    const T* object = std::get_if<T>(&issued_[handle - 1]);
    return object ? std::optional(*object) : std::nullopt;
  }
}

template <class T>
std::optional<T> TWFlink::FindMirror(std::uint64_t handle) const {
  const auto object = Find<T>(handle);
  if (!object || !requests_) return std::nullopt;
  const bool isMirror =
      std::ranges::find(*requests_, TWFlinkObject(*object), &TWFlinkRequest::target) != requests_->end();
  return isMirror ? object : std::nullopt;
}
