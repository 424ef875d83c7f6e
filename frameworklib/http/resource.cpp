#include "frameworklib/http/resource.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdarg>
#include <utility>

#include "corelib/utils.h"
#include "frameworklib/http/resource_table.h"
#include "frameworklib/http/text.h"
#include "platform/text.h"

namespace {

/// The head of all pages that do not set one of their own. It ends before the title. "Hhttp-equiv" is a
/// misprint. Browsers ignore that line, but other clients may rely on the exact text.
constexpr std::string_view commonHead =
    "<!DOCTYPE HTML>\r\n"
    "<html><head>\r\n"
    "<meta http-equiv=\"content-type\" content=\"text/html;charset=ISO-8859-1\">\r\n"
    "<meta http-equiv=\"cache-control\" content=\"no-cache\">\r\n"
    "<meta Hhttp-equiv=\"pragma\" content=\"no-cache\">\r\n"
    "<link href=\"css/bootstrap.min.css\" rel=\"stylesheet\"/>\r\n"
    "<link href=\"css/bootstrap-theme.min.css\" rel=\"stylesheet\"/>\r\n"
    "<script src=\"js/jquery-3.3.1.min.js\"></script>\r\n"
    "<script src=\"js/bootstrap.min.js\"></script>\r\n";
constexpr std::string_view commonTitle = "ELKfw";

/// When a body outgrows `largeBody` (1 MiB), memory for `roomForLargeBody` (128 MiB) is reserved at once.
/// Reserved memory costs nothing until something is written there, also while the program keeps its memory
/// locked. But each time that a body outgrows its memory, all of it has to be copied.
constexpr std::size_t largeBody = 1 << 20, roomForLargeBody = 128 << 20;

/// The memory that the replies of all resources together may take: 256 MiB.
constinit TWFhttpRoom roomForReplies(256 << 20);

/// Returns a reply without a body, which tells the server why the client gets no answer of the resource.
TWFhttpReply Unanswered(TWFhttpResult why) {
  TWFhttpReply reply;
  reply.result = why;
  return reply;
}

/// Converts an HTML page from UTF-8 to Windows-1252. The head of the pages declares the character set
/// ISO-8859-1, which browsers take for Windows-1252. A character that is missing in Windows-1252 becomes an
/// HTML reference, such as "&#1046;".
std::string PageText(std::string text) {
  const auto isPlain = [](char c) { return static_cast<unsigned char>(c) < 0x80; };
  if (std::ranges::all_of(text, isPlain)) return text;
  std::string converted;
  converted.reserve(text.size());
  // Characters below 0x80 are the same in both character sets, and are copied. All others are converted.
  for (auto run = text.begin(); run != text.end();) {
    const auto others = std::find_if_not(run, text.end(), isPlain);
    converted.append(run, others);
    run = std::find_if(others, text.end(), isPlain);
    for (const wchar_t c : plat::wide({others, run})) {
      // The conversion writes '?' for a character that Windows-1252 does not have. A '?' of the text itself
      // is below 0x80, and was copied above.
      const std::string byte = plat::windows_1252(plat::utf8({&c, 1}));
      converted += byte == "?" ? fmt::format("&#{};", static_cast<unsigned>(c)) : byte;
    }
  }
  return converted;
}

}  // namespace

// Registration

bool MatchResource(std::string_view path, const TWFhttpEntry& entry) {
  return entry.isPrefix ? path.starts_with(entry.text) : path.substr(0, path.find('?')) == entry.text;
}

std::array<std::vector<TWFhttpEntry>, 2>& HTTP_ResourceTables() {
  // The tables are never destroyed, because resources still leave them while the process ends.
  static auto& tables = *new std::array<std::vector<TWFhttpEntry>, 2>;
  return tables;
}

TWFhttpresource::~TWFhttpresource() {
  for (auto& table : HTTP_ResourceTables()) {
    std::erase_if(table, [this](const TWFhttpEntry& entry) { return entry.resource == this; });
  }
}

void TWFhttpresource::Register(std::string_view patterns, int level, int table) {
  level_ = level;
  auto& entries = HTTP_ResourceTables().at(static_cast<std::size_t>(table));
  while (!patterns.empty()) {
    std::string_view text = patterns.substr(0, patterns.find(';'));
    // Removes the path and the ';' behind it. Behind the last path there may be no ';'.
    patterns.remove_prefix(std::min(text.size() + 1, patterns.size()));
    const bool isPrefix = text.ends_with('*');
    if (isPrefix) text.remove_suffix(1);
    entries.push_back({std::string(text), isPrefix, this});
  }
}

// Handling

TWFhttpResult TWFhttpresource::Handle(const TWFhttpRequest& /*request*/) {
  return TWFhttpResult::declined;
}

TWFhttpResult TWFhttpresource::Unprocessable(std::string_view detail) {
  reply_.detail = detail;
  return TWFhttpResult::unprocessable;
}

TWFhttpReply TWFhttpresource::Invoke(const TWFhttpRequest& request) {
  // Requests with a login have their turn first, and their replies may take more memory.
  const bool hasLogin = request.accessLevel > levelNone;
  const TWFhttpTurns::Turn turn(turns_, hasLogin);
  // Nobody waits for a reply once the server is being closed, or when the client has gone during the wait for
  // its turn. Without such a wait the client is taken to be still there.
  if (request.IsCalledOff() || (turn.HasWaited() && request.HasClientGone())) {
    return Unanswered(TWFhttpResult::calledOff);
  }
  // The reply will probably be as large as the last one of this resource. If there is no memory for it,
  // Handle is not even called. Otherwise other requests would wait for a reply that is dropped in the end. A
  // request that changes something is carried out even then, because its reply is never dropped.
  const bool changesSomething = ChangesSomething(request);
  if (!changesSomething && !roomForReplies.Has(lastSize_, hasLogin)) {
    return Unanswered(TWFhttpResult::crowded);
  }
  try {
    reply_.result = Handle(request);
  } catch (...) {
    reply_.result = TWFhttpResult::failed;
  }
  // Handlers write in UTF-8, but an HTML page is sent in Windows-1252.
  if (isHtml_) reply_.body = PageText(std::move(reply_.body));
  TWFhttpReply reply = std::exchange(reply_, {});
  Reset();
  // `roomForReplies` counts the memory of a reply only once the reply has taken its share. So the reply takes
  // its share here, while the next request to this resource still waits for its turn. Otherwise several large
  // replies of one resource could be in memory without being counted.
  lastSize_ = reply.body.size();
  // A reply that finds no room is dropped, and its client is told to ask again. That must not happen after a
  // change, because the change would be made twice.
  auto share =
      changesSomething ? roomForReplies.TakeAnyway(lastSize_) : roomForReplies.Take(lastSize_, hasLogin);
  if (!share) return Unanswered(TWFhttpResult::crowded);
  reply.share = std::move(*share);
  return reply;
}

void TWFhttpresource::Reset() {
  hasBegun_ = false;
  isHtml_ = true;
  isXml_ = false;
  for (std::string* text : {&head_, &title_, &style_, &script_}) text->clear();
  nodes_.clear();
  lastWritten_ = Written::nothing;
}

// The response

std::string TWFhttpresource::Format(const char* format, std::va_list arguments) {
  return tw::utils::vformat(format, arguments);
}

void TWFhttpresource::Printf(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  Write(Format(format, arguments));
  va_end(arguments);
}

void TWFhttpresource::Write(std::string_view html) {
  Output() += html;
}

void TWFhttpresource::WriteEscaped(std::string_view text) {
  Write(HTTP_EscapeHtml(text));
}

std::string& TWFhttpresource::Output() {
  if (!std::exchange(hasBegun_, true)) Begin();
  // Once the memory is reserved, `reserve` does nothing more.
  if (reply_.body.size() > largeBody) reply_.body.reserve(roomForLargeBody);
  return reply_.body;
}

void TWFhttpresource::Begin() {
  std::string& body = reply_.body;
  if (!isHtml_) {
    if (isXml_) body += "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n";
    return;
  }
  body += head_.empty() ? commonHead : head_;
  body += "\r\n<title>" + HTTP_EscapeHtml(title_.empty() ? commonTitle : title_) + "</title>\r\n";
  if (!style_.empty()) body += "<style>\r\n" + style_ + "\r\n</style>\r\n";
  if (!script_.empty()) body += "<script>\r\n" + script_ + "\r\n</script>\r\n";
  body += "</head>\r\n";
}

void TWFhttpresource::SetContentType(std::string_view type, std::string_view disposition) {
  reply_.contentType = type;
  reply_.disposition = disposition;
  isXml_ = type.find("xml") != std::string_view::npos;
  isHtml_ = false;
}

void TWFhttpresource::SetContent(std::string bytes) {
  reply_.body = std::move(bytes);
  reply_.downloadPath.clear();
  isHtml_ = false;
  hasBegun_ = true;
}

void TWFhttpresource::SetDownloadFile(std::string_view path, std::string_view name) {
  reply_.downloadPath = path;
  reply_.downloadName = name;
  isHtml_ = false;
}

void TWFhttpresource::EndHtml() {
  if (isHtml_) Write("</html>\r\n");
}
