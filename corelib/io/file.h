#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "corelib/io/istream.h"
#include "corelib/system/iplatform.h"

namespace tw::io {

/// A file that is read and written as a stream. While the file is not open, all operations return 0 or false,
/// except that close() and eof() return true.
class File : public IStream {
 public:
  /// The ways to open a file, which can be combined. `for_writing` without `appending` removes what the file
  /// holds, even together with `for_reading`. With `as_text`, lines end with CR LF on disk and with LF in
  /// memory.
  enum Flags : std::uint32_t { for_reading = 1, for_writing = 2, appending = 4, as_text = 0x10 };
  /// The encodings for which writeBom() can write a byte order mark.
  enum Bom : int { bom_utf8, bom_utf16le };
  using Time = system::IPlatform::Time;

  File() = default;
  /// Opens the file. isOpen() then tells whether that has worked.
  File(std::string_view path, std::uint32_t flags) { File::open(path, flags); }

  /// These functions open a file and return true, or return false when the file does not open. `flags`
  /// combines values of Flags. A file that was open before is closed first.
  virtual bool open(std::wstring_view path, std::uint32_t flags);
  virtual bool open(std::string_view path, std::uint32_t flags);
  /// Returns the flags as the mode that std::fopen takes, with an additional 't' or 'b' for text or bytes.
  /// Returns an empty text when the flags ask neither for reading nor for writing.
  [[nodiscard]] static std::string modeText(std::uint32_t flags);

  [[nodiscard]] bool isOpen() const override { return file_ != nullptr; }
  bool close() override;
  std::uint32_t read(void* destination, std::uint32_t count) override;
  std::uint32_t write(const void* source, std::uint32_t count) override;
  bool seek(std::int64_t offset, int origin) override;
  [[nodiscard]] std::int64_t tell() const override;
  [[nodiscard]] std::int64_t size() override;
  bool flush() override;

  /// Writes the byte order mark at the present position. `encoding` is a value of Bom. Returns false for any
  /// other number, and when writing fails.
  virtual bool writeBom(int encoding);
  /// Returns true when a read has tried to go beyond the end of the file, and also while no file is open.
  [[nodiscard]] virtual bool eof() const;

  /// These functions tell when the file was created, last written and last read, in UTC. A pointer may be
  /// null when its time is not needed. The functions return false when the file is not open or cannot be
  /// opened.
  bool times(Time* creation, Time* modification, Time* access) const;
  static bool times(std::string_view path, Time* creation, Time* modification, Time* access);

 private:
  system::IPlatform::OpenFile file_;
};

}  // namespace tw::io
