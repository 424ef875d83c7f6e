#include "frameworklib/core/exchange/share.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/text.h"

namespace {

constexpr int basePort = 51666;  // program number n of the machine listens at this port plus n
/// The time in ms between the loss of a link and its report. The client links again after the report. So a
/// peer that breaks off each link causes an error every two seconds at most.
constexpr int pauseAfterLossMs = 2000;

struct ExportedWidget {
  std::string name;
  int widget;
};

/// The parameters and widgets that this program offers. The variables have a table of their own (TWFshvar).
struct Exports {
  std::vector<TWFparm*> parms;
  std::vector<ExportedWidget> widgets;
};

/// Returns the table of the parameters and widgets that this program offers. The table is never destroyed,
/// because peers look names up until the process ends.
plat::Guarded<Exports>& ExportTable() {
  static auto& table = *new plat::Guarded<Exports>;
  return table;
}

}  // namespace

// Offering objects to other programs.

void TWFshare::ExportVariable(std::string_view name, TWFshvar& variable, bool writable) {
  variable.Init(name, writable);
}

void TWFshare::ExportParm(std::string_view name, TWFparm& parameter, bool writable) {
  parameter.exportName.set(std::string(name));
  parameter.exportWritable = writable;
  ExportTable().with([&](Exports& exports) { exports.parms.push_back(&parameter); });
}

void TWFshare::ExportWidget(std::string_view name, int widget) {
  ExportTable().with([&](Exports& exports) { exports.widgets.push_back({std::string(name), widget}); });
}

TWFshvar* TWFshare::FindSharedVariable(std::string_view name) {
  return TWFshvar::Find(name);
}

TWFparm* TWFshare::FindExportedParm(std::string_view name) {
  return ExportTable().with([&](const Exports& exports) -> TWFparm* {
    const auto found = std::ranges::find_if(
        exports.parms, [name](const TWFparm* parm) { return parm->exportName.get() == name; });
    return found == exports.parms.end() ? nullptr : *found;
  });
}

std::optional<int> TWFshare::FindExportedWidget(std::string_view name) {
  return ExportTable().with([&](const Exports& exports) -> std::optional<int> {
    const auto found = std::ranges::find(exports.widgets, name, &ExportedWidget::name);
    return found == exports.widgets.end() ? std::nullopt : std::optional(found->widget);
  });
}

// Asking for objects of a peer.

void TWFshare::SubscribeVariable(std::string_view name, TWFshvar& variable, bool writable) {
  // `variable` mirrors the peer's variable. Its own `writable` matters only if this program offers it to
  // others in its turn.
  variable.writable = writable;
  AddRequest({std::string(name), &variable, writable});
}

void TWFshare::SubscribeParm(std::string_view name, TWFparm& parameter, bool writable) {
  // `parameter` mirrors the peer's parameter. Its own `exportWritable` matters only if this program offers it
  // to others in its turn.
  parameter.exportWritable = writable;
  AddRequest({std::string(name), &parameter, writable});
}

void TWFshare::SubscribeWidget(std::string_view name, int widget, bool flag) {
  AddRequest({std::string(name), widget, flag});
}

void TWFshare::AddRequest(TWFlinkRequest request) {
  const bool isVariable = std::holds_alternative<TWFshvar*>(request.target);
  // What counts is the length of the name as it is sent. A variable's name has less room, because the type of
  // the value is sent behind the name.
  const std::size_t room = isVariable ? TWFlinkName::maxVariableLength : TWFlinkName::maxLength;
  if (plat::any_from_utf8(request.name).size() > room) {
    TWFlogger::Printf(channel(), "name too long, not subscribed: %s", request.name.c_str());
    return;
  }
  requests_.push_back(std::move(request));
}

// The listener.

TWFshare::TWFshare(const TWFshare& listener)
    : TWFsocket(listener), accepted_(std::make_unique<TWFlink>(*this, "TWFshare", listener.nextNotice_)) {}

bool TWFshare::StartServer(int n) {
  return Listen("TWFshare", basePort + n, {.threaded = true, .openChannel = true});
}

std::unique_ptr<TWFsocket> TWFshare::Clone() const {
  return std::make_unique<TWFshare>(*this);
}

void TWFshare::Session() {
  accepted_->Run();
}

std::optional<TWFsocket::Use> TWFshare::CurrentUse() const {
  // From the answers of its links the listener chooses which link it ends when there is no room for a new
  // one. An empty answer means that the link must not be ended. Up to 100 links whose peers follow an object
  // keep their places in this way. `accepted_` is null only in the listener itself and in a client, and the
  // listener asks neither of them.
  if (!accepted_ || accepted_->KeepsItsPlace()) return std::nullopt;
  // All other links may be ended. Those whose peers follow nothing are ended first, and then those that
  // follow something, but have found all 100 places taken. Among several of the same kind the first is the
  // one whose peer has been silent for the longest time.
  return Use{accepted_->IsFollower() ? Use::Kind::follows : Use::Kind::idle, accepted_->HeardAt()};
}

// The client.

void TWFshare::StartClient(std::string_view linkName, int n, bool local, int timeoutSeconds) {
  Close();
  linkName_ = linkName;
  peerNode_ = n;
  local_ = local;
  timeoutSeconds_ = timeoutSeconds;
  // The mirror of a peer's variable is named after the link, such as "Dryer|Power". The name matters only if
  // this program offers the mirror to others in its turn.
  for (const TWFlinkRequest& request : requests_) {
    if (auto* const* variable = std::get_if<TWFshvar*>(&request.target)) {
      (*variable)->name = fmt::format("{}|{}", linkName_, request.name);
    }
  }

  // Close has told the client's thread to end, and keeps the socket closed. Both are undone here, so that the
  // client can connect.
  closing_.reset();
  KeepClosed(false);
  client_ = plat::Thread("TWFshare", plat::Priority::normal, [this] { ClientThread(); });
}

void TWFshare::ClientThread() {
  // With a time-out of 0 the client links again after each loss. With any other it makes one link at most.
  do {
    ClientSession();
  } while (timeoutSeconds_ == 0 && !closing_.is_set());
}

void TWFshare::ClientSession() {
  TWFlogger::Printf(channel(), "client_thread started...");
  // The programs have fixed addresses on the machine's network: 2.1.1.101 for number 1, and so on.
  const std::string address = local_ ? "127.0.0.1" : fmt::format("2.1.1.{}", peerNode_ + 100);
  // Connect gives up when the time-out has passed, or when this client is being closed. No link was lost
  // then, so there is no error. A time-out of 0 never passes. `openChannel` would give this link a channel of
  // its own in the log.
  if (!Connect(linkName_, address, basePort + peerNode_, timeoutSeconds_, /*openChannel=*/false)) return;

  TWFlink(*this, linkName_, requests_).Run();
  TWFsocket::Close();  // TWFshare::Close would join this very thread
  // A peer may break off each new link. This pause keeps such a peer from causing one error right after the
  // other. The pause ends early when this client is being closed. Then the end of the link is no loss, and no
  // error.
  if (closing_.wait(pauseAfterLossMs)) return;
  TheApp->RaiseErrorArg(errorConnectionLost, peerNode_, linkName_);
}

// The end of a listener or a client.

void TWFshare::Close() {
  closing_.set();
  // The client's thread may be just about to connect. From now on an attempt to connect fails.
  KeepClosed(true);
  TWFsocket::Close();
  client_.join();
}

TWFshare::~TWFshare() {
  Close();
}
