#include "web/machine/waveforms.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "frameworklib/http/text.h"
#include "heads/connection.h"
#include "heads/heads.h"
#include "heads/waveform.h"
#include "model/inks.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "platform/number.h"

namespace {

/// The number of values in a waveform, and of bytes in its file.
constexpr std::size_t waveformSize = std::tuple_size_v<Waveform>;

/// Returns the text of an argument, or nothing when the request has no such argument.
std::optional<std::string> Argument(const TWFhttpRequest& request, std::string_view name) {
  constexpr bool stripQuotes = true;
  if (!request.HasArgument(name)) return std::nullopt;
  return request.GetString(name, {}, stripQuotes);
}

/// Returns the bytes of a waveform file with the values that the request has as arguments. A file has one
/// byte for each value. The byte is ten times the value, and is scrambled.
std::string FileOfValues(const TWFhttpRequest& request) {
  // A decimal fraction can become a little smaller when it is stored as a binary number. The value would then
  // lose a whole tenth, because the digits behind the tenths are cut off. To prevent that, this small number
  // is added first.
  constexpr double lostInBinary = 1e-6;
  Waveform waveform;
  for (std::size_t i = 0; i < waveformSize; ++i) {
    const double tenths = request.GetDouble("V" + std::to_string(i), 0) * 10;
    const auto whole =
        plat::to_integer<std::int64_t>(std::trunc(tenths + std::copysign(lostInBinary, tenths)));
    // The fields of the page only take values from 0 to 25.5. Other values, which another client may send,
    // don't fit into a byte and wrap around: 25.6 is stored as 0, and -0.1 as 25.5.
    waveform[i] = static_cast<std::uint8_t>(whole.value_or(0));
  }
  // The same function scrambles and descrambles.
  HEAD_DescrambleWaveform(waveform, waveform);
  return {waveform.begin(), waveform.end()};
}

/// Returns the bytes of a waveform file that was exported as text. The text has a decimal number for each
/// byte, and any other characters separate the numbers.
std::string BytesOfText(std::string_view text) {
  std::string bytes;
  bool isInNumber = false;
  for (const char c : text) {
    const bool isDigit = c >= '0' && c <= '9';
    if (isDigit && !isInNumber) bytes += '\0';
    if (isDigit) bytes.back() = static_cast<char>(bytes.back() * 10 + (c - '0'));
    isInNumber = isDigit;
  }
  return bytes;
}

/// Returns the bytes of a waveform file as text, with one number on each line.
std::string TextOfBytes(std::string_view bytes) {
  std::string text;
  for (const unsigned char byte : bytes) text += std::to_string(byte) + '\n';
  return text;
}

/// A waveform file that is to be stored.
struct File {
  std::string_view folder;
  std::string name, bytes;
};

/// Returns the file that a client has sent, ready to be stored among the waveforms that are only tried out.
/// When `name` ends with ".txt", the client has sent a waveform that was exported as text. The text is then
/// turned into the bytes of a waveform file, and the ending into ".wf". Bytes after the 224th are dropped.
File Imported(const std::string& name, std::string_view body) {
  constexpr std::string_view text = ".txt";
  File file =
      name.ends_with(text)
          ? File{testWaveformFolder, name.substr(0, name.size() - text.size()) + ".wf", BytesOfText(body)}
          : File{testWaveformFolder, name, std::string(body)};
  file.bytes.resize(std::min(file.bytes.size(), waveformSize));
  return file;
}

/// Writes the file to the disk. On a write-protected disk the file is lost at the next restart, unless
/// `commit` is true. Returns false when the file can't be written.
bool Store(const File& file, bool commit) {
  const std::string path = std::string(file.folder) + file.name;
  if (!plat::make_folder(file.folder)) return false;
  return commit ? WriteFilter_ReplaceFile(path, file.bytes) : plat::replace_file(path, file.bytes);
}

/// Gives the ink channel this waveform, and sends the waveform to all heads of the channel. Returns false
/// when a head has not taken it.
bool Upload(int channel, const std::string& name) {
  Parm("InkSet.Color%d.InkWaveform", channel).SetFromText(name);
  // The change of the channel's waveform also changes which inks count as loaded.
  LoadInks();
  TWFlogger::Printf(HeadLog(), "Downloading wf via HTTP");
  constexpr bool force = true;  // also to heads that have taken the same waveform before
  bool reachedAll = true;
  for (int row = 0; row < HeadRowCount; ++row) {
    reachedAll &= HEAD_DownloadWaveform(channel, row, name, InkChannelColour[channel], force);
  }
  return reachedAll;
}

}  // namespace

bool TWF_HTTP_HTML_Waveform_Editor::ChangesSomething(const TWFhttpRequest& request) const {
  return std::ranges::any_of(std::array{"file", "save", "commit", "upload"},
                             [&](const char* name) { return request.HasArgument(name); });
}

/// Does what the arguments of the request ask for, and replies with the page. NAME is the name of a
/// waveform's file, and the values of the waveform are the arguments "V0" to "V223":
/// - "save=NAME" stores the values as a waveform under test,
/// - "commit=NAME" installs the values as a waveform,
/// - "export=NAME" replies with the values as a file, in place of the page,
/// - "file=NAME" stores the file in the request's body as a waveform under test,
/// - "upload=CHANNEL&name=NAME" gives an ink channel (counted from 0) a stored waveform, and sends the
///   waveform to the heads of this channel.
TWFhttpResult TWF_HTTP_HTML_Waveform_Editor::Handle(const TWFhttpRequest& request) {
  const auto save = Argument(request, "save"), commit = Argument(request, "commit");
  const auto exported = Argument(request, "export");
  const auto imported = request.GetBody().empty() ? std::nullopt : Argument(request, "file");
  const bool uploads = request.HasArgument("upload");
  const auto uploaded = uploads ? std::optional(Argument(request, "name").value_or("")) : std::nullopt;
  const int channel = request.GetInt("upload", 0);

  // The name's ending tells what kind of file this is. Without an ending the request is left to other
  // resources.
  if (imported && imported->find('.') == std::string::npos) return TWFhttpResult::declined;
  // The name for an export is not checked, because the program stores no file under that name.
  for (const auto& name : {imported, save, commit, uploaded}) {
    if (name && !IsWaveformName(*name)) return Unprocessable("That is no name for a waveform.");
  }
  // Without "upload" the channel is 0, which every machine has.
  if (channel < 0 || channel >= HeadColumnCount())
    return Unprocessable("The machine has no such ink channel.");

  std::optional<File> file;
  if (imported) file = Imported(*imported, request.GetBody());
  if (commit) file = {waveformFolder, *commit, FileOfValues(request)};
  if (save) file = {testWaveformFolder, *save, FileOfValues(request)};
  if (file && file->bytes.size() < waveformSize) return Unprocessable("The file has fewer than 224 values.");
  // Only "save" and "commit" keep the file for good on a write-protected disk. An imported file is gone there
  // after the next restart, unless the user saves or installs it from the page.
  if (file && !Store(*file, save || commit)) return Unprocessable("The waveform cannot be stored.");
  // LoadInks reads the names of the installed waveforms anew, so that a new one can be chosen for the ink
  // channels.
  if (save || commit) LoadInks();

  if (uploaded && !FindWaveform(*uploaded)) return Unprocessable("There is no such waveform.");
  if (uploaded && !Upload(channel, *uploaded)) {
    return Unprocessable("The channel has the waveform now, but not all of its heads have taken it.");
  }

  // The page's script sends "export" alone. Together with "save" or "commit" it has no effect.
  if (exported && !save && !commit) {
    const std::string bytes = FileOfValues(request);
    SetContentType("application/octet-stream", "filename=\"" + *exported + '"');
    SetContent(exported->find(".txt") != std::string::npos ? TextOfBytes(bytes) : bytes);
  } else {
    SetContent(HTTP_LoadContent("wfedit.html"));
  }
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_JSON_Waveform_List::Handle(const TWFhttpRequest& /*request*/) {
  const auto writeFolder = [this](const char* array, std::string_view folder) {
    std::vector<SYS_FileEntry> files = SYS_ListFiles(std::string(folder) + '*');
    std::ranges::sort(files, {}, &SYS_FileEntry::name);
    BeginArray(array);
    for (const SYS_FileEntry& file : files) {
      // An empty file holds no waveform. Files with ".txt.wf" in their names are left out too.
      if (file.size != 0 && file.name.find(".txt.wf") == std::string::npos) WriteText("file", file.name);
    }
    EndNode();
  };
  SetContentType("application/json");
  BeginObject("WaveformList");
  writeFolder("wf_list", waveformFolder);
  writeFolder("wf_test", testWaveformFolder);
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_JSON_Waveform_Load::Handle(const TWFhttpRequest& request) {
  // The page's script encodes the path twice, and the server has decoded it only once.
  const std::string path = HTTP_UrlDecode(Argument(request, "file").value_or(""));
  // The path comes from a client, so it may only lead to a file in one of the two folders.
  const auto liesIn = [&](std::string_view folder) {
    return path.starts_with(folder) && IsWaveformName(path.substr(folder.size()));
  };
  const auto waveform =
      liesIn(waveformFolder) || liesIn(testWaveformFolder) ? ReadWaveform(path) : std::nullopt;
  if (!waveform) return Unprocessable("There is no such waveform.");

  SetContentType("application/json");
  BeginObject("Waveform");
  WriteText("wf_name", path);
  BeginArray("wf_data");
  for (const int value : *waveform) WriteInt("d", value);
  EndNode();
  EndNode();
  return TWFhttpResult::done;
}
