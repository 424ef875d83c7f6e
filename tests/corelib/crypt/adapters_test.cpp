/*
 * Tests the adapters that let Crypto++ pipelines read from and write to the library's streams and
 * buffers, and the filter that removes PEM markers. Data goes from a file or buffer through a
 * source or store into a sink, mostly the fixture's `sink`, which collects it in `out`. Further
 * tests cover streams that fail and targets that refuse data for the moment.
 */
#include "corelib/crypt/adapters.h"

#include <cryptopp/queue.h>
#include <gtest/gtest.h>

#include "corelib/byte_fixtures.h"
#include "corelib/io/file.h"
#include "support/host/temporary_folder.h"

namespace {

using namespace CryptoPP;
using tw::io::File;

const byte* BytesOf(std::string_view text) {
  return reinterpret_cast<const byte*>(text.data());
}

/// Would block at every other put.
struct SlowSink : Bufferless<Sink> {
  size_t Put2(const byte* bytes, size_t count, int messageEnd, bool) override {
    // The first put and every second one after it are refused. A result other than 0 means that
    // nothing was taken and the call must be repeated; it is at least 1, so that a message end
    // without bytes can be refused too.
    if ((blocks = !blocks)) return std::max<size_t>(count, 1);
    taken.append(bytes, bytes + count);
    // Makes a lost or doubled message end visible.
    if (messageEnd) taken += '$';
    return 0;
  }
  bool blocks = false;
  std::string taken;
};

class Adapters : public testing::Test {
 protected:
  std::shared_ptr<File> Stream(std::string_view content) {
    folder.write("stream", content);
    return std::make_shared<File>("stream", File::for_reading);
  }

  const TemporaryFolder folder;
  // Declared before the sink, which keeps a reference to it.
  std::string out;
  StringSink sink{out};
};

TEST_F(Adapters, CarryAStreamIntoAnother) {
  std::string content;
  // The numbers give 138,890 bytes that hardly repeat, so lost or swapped blocks would show.
  for (int i = 0; i < 30'000; ++i) content += std::to_string(i);
  const auto copy = std::make_shared<File>("copy", File::for_writing);
  StreamSource source(Stream(content), false, new StreamLayerSink(copy));
  EXPECT_EQ(source.Pump(1500), 1500u);
  EXPECT_FALSE(source.SourceExhausted());
  source.PumpAll();
  EXPECT_TRUE(source.SourceExhausted());
  // The copy is still open here, so what it holds back must be written before the file is read.
  source.AttachedTransformation()->Flush(true);
  EXPECT_TRUE(folder.read("copy") == content);

  ByteQueue queue;  // offers space of its own
  EXPECT_EQ(StreamStore(Stream(content)).TransferTo(queue), content.size());
  queue.TransferTo(sink);
  EXPECT_TRUE(out == content);
  EXPECT_EQ(StreamStore(Stream("")).TransferTo(sink), 0u);
}

TEST_F(Adapters, CarryABufferIntoAnother) {
  tw::io::Buffer from = BufferOf("abc"), to = BufferOf("12");
  // The source hands over the whole buffer wherever its cursor stands, while the sink writes at
  // the cursor: from position 1, "abc" replaces the 2.
  from.seekEnd();
  to.seek(1);
  BufferSink into(to);
  MemorySource(from, true).TransferTo(into);
  EXPECT_EQ(TextOf(to), "1abc");
  // The literal is far shorter than the length claimed, so the refusal has to come before a byte
  // is read.
  EXPECT_THROW(into.Put(BytesOf("more than fits"), tw::io::Buffer::max_size), Exception);
}

TEST_F(Adapters, StoreCopiesAndSkipsWithinTheRest) {
  const auto stream = Stream("0123456789");
  StreamStore store(stream);
  EXPECT_EQ(store.Skip(2), 2u);
  byte next = 0;
  EXPECT_EQ(store.Peek(next), 1u);
  EXPECT_EQ(next, '2');
  // After the skip the rest is "23456789". Offset 1 with 3 bytes gives "345", offset 6 gives the
  // last two, and offset 8 is the end.
  EXPECT_EQ(store.CopyRangeTo(sink, 1, 3), 3u);
  EXPECT_EQ(store.CopyRangeTo(sink, 6, 100), 2u);
  EXPECT_EQ(store.CopyRangeTo(sink, 8, 1), 0u);
  EXPECT_EQ(out, "34589");
  // Copying, unlike skipping, puts the stream back where it was.
  EXPECT_EQ(stream->tell(), 2);
  EXPECT_EQ(store.Skip(), 8u);
  stream->seek(50, File::from_begin);
  EXPECT_EQ(store.MaxRetrievable(), 0u);

  stream->rewind();
  // These parameters name no stream, so the store is empty from here on, although the file was
  // just rewound.
  store.IsolatedInitialize(g_nullNameValuePairs);
  EXPECT_EQ(store.Skip(1) + store.MaxRetrievable() + store.TransferTo(sink) + store.CopyTo(sink), 0u);
}

TEST_F(Adapters, TellWhenTheStreamFails) {
  StreamStore store(std::make_shared<BrokenStream>(5, 0));
  EXPECT_EQ(ErrorOf([&] { store.TransferTo(sink); }), "StreamStore: read error");
  EXPECT_EQ(ErrorOf([&] { store.CopyRangeTo(sink, 1, 2); }), "StreamStore: seek error");
  EXPECT_THROW(store.Skip(1), InvalidArgument);

  StreamLayerSink layer(std::make_shared<BrokenStream>(0, 1));
  layer.Put(BytesOf("a"), 1);
  EXPECT_EQ(ErrorOf([&] { layer.Put(BytesOf("ab"), 2); }), "layer write error");
  EXPECT_EQ(ErrorOf([&] { layer.Flush(true); }), "layer write error");
}

TEST_F(Adapters, StripPemMarkers) {
  PEMStripper stripper(new Redirector(sink));
  // The first marker is split between two puts, so the filter has to remember its state across
  // message ends. The dash in "a-b" also starts a marker, so nothing after it comes out.
  for (const std::string_view piece : {"-----BEGIN KEY--", "---\nQUJD\r\n-----END KEY-----\n", "a-b"}) {
    stripper.PutMessageEnd(BytesOf(piece), piece.size());
  }
  EXPECT_EQ(out, "\nQUJD\r\n\na");
}

TEST_F(Adapters, LoseNothingWhenTheTargetWouldBlock) {
  SlowSink slow;
  PEMStripper stripper(new Redirector(slow));
  const std::string_view pem = "a-----X-----bc";
  while (stripper.Put2(BytesOf(pem), pem.size(), -1, false) != 0) continue;
  EXPECT_EQ(std::exchange(slow.taken, ""), "abc$");

  const std::string content = std::string(1024, 'a') + "rest";
  StreamStore store(Stream(content));
  while (store.AnyRetrievable()) {
    // Set anew in each round, because the call changes it to the number of bytes moved.
    lword count = LWORD_MAX;
    store.TransferTo2(slow, count, DEFAULT_CHANNEL, false);
  }
  EXPECT_EQ(slow.taken, content);
}

}  // namespace
