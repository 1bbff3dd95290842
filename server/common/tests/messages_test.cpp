/*
 * Checks the bytes of the messages between client and server, and the names of the files they meet
 * at. A string stands in for the channel: messages write into it, and tests look at its bytes or
 * read them back. Reading goes in two steps, first the header with the type, then the request's
 * body. The file names are tested for being distinct, short and without slashes.
 */
#include "common/messages.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "common/files.h"

namespace {

// Works as a queue: Write appends at the end, Read takes from the front. A read that asks for more
// than is there fails and takes nothing.
struct Recording : JackChannelTransaction {
  int Read(void* data, int len) override {
    if (static_cast<int>(bytes.size()) < len) {
      return -1;
    }
    memcpy(data, bytes.data(), len);
    bytes.erase(0, len);
    return 0;
  }
  int Write(const void* data, int len) override {
    bytes.append(static_cast<const char*>(data), len);
    return 0;
  }
  // Copies the bytes out, because fields lie at places such as 65 or 298 where an int32_t may not
  // be read directly.
  template <typename T = int32_t>
  T At(int offset) const {
    T value;
    memcpy(&value, bytes.data() + offset, sizeof(value));
    return value;
  }

  std::string bytes;
};

template <typename Message>
Recording Written(Message message) {
  Recording recording;
  message.Write(&recording);
  return recording;
}

// Peers of other builds rely on these sizes and places.
TEST(MessagesTest, Layout) {
  // Longer than the 64 characters that fit, so the open request below must cut it and still end it
  // with a zero.
  const std::string long_name(70, 'n');
  EXPECT_EQ(Written(JackPortUnRegisterRequest(4, 5)).bytes.size(), 12u);
  EXPECT_EQ(Written(JackActivateRequest(4)).bytes.size(), 8u);
  EXPECT_EQ(Written(JackSetTimebaseCallbackRequest(4, 1)).bytes.size(), 12u);
  EXPECT_EQ(Written(JackSetBufferSizeRequest(64)).bytes.size(), 8u);
  EXPECT_EQ(Written(JackSetFreeWheelRequest(1)).bytes.size(), 8u);
  EXPECT_EQ(Written(JackClientNotificationRequest(4, 3, 0)).bytes.size(), 16u);
  EXPECT_EQ(Written(JackResult()).bytes.size(), 4u);
  EXPECT_EQ(Written(JackClientOpenResult()).bytes.size(), 20u);

  const auto open = Written(JackClientOpenRequest(long_name.c_str()));
  EXPECT_EQ(open.bytes, std::string("\x16\0\0\0", 4) + long_name.substr(0, 64) + '\0');

  // The fields follow each other without gaps: 8 bytes of type and refnum, 257 for the name, 33
  // for the port type, then two numbers of 4 bytes, 306 in all.
  const auto port = Written(JackPortRegisterRequest(7, "me:out", "audio", 2, 1024));
  EXPECT_EQ(port.bytes.size(), 306u);
  EXPECT_EQ(port.At(0), 1);
  EXPECT_EQ(port.At(4), 7);
  EXPECT_STREQ(port.bytes.data() + 8, "me:out");
  EXPECT_STREQ(port.bytes.data() + 265, "audio");
  EXPECT_EQ(port.At(298), 2);
  EXPECT_EQ(port.At(302), 1024);

  const auto connect = Written(JackPortDisconnectNameRequest(7, "a:out", "b:in"));
  EXPECT_EQ(connect.bytes.size(), 522u);
  EXPECT_EQ(connect.At(0), 25);
  EXPECT_STREQ(connect.bytes.data() + 265, "b:in");

  // The port numbers take 4 bytes although ALL_PORTS has just 16 bits set: it is filled up with
  // zeros, not with its sign. The length is given because the text contains zeros.
  const auto by_index = Written(JackPortDisconnectRequest(7, 8, ALL_PORTS));
  EXPECT_EQ(by_index.bytes, std::string("\4\0\0\0\7\0\0\0\10\0\0\0\377\377\0\0", 16));

  // A result starts out as a failure, -1, with a port number of 0xfffe.
  const auto result = Written(JackPortRegisterResult());
  EXPECT_EQ(result.bytes, std::string("\377\377\377\377\376\377\0\0", 8));

  // The last two arguments change places on the wire: 256 lies at 73 and the 1 before it at 77.
  const auto notice = Written(JackClientNotification("me", 7, 5, 1, 256));
  EXPECT_EQ(notice.bytes.size(), 81u);
  EXPECT_EQ(notice.At(65), 7);
  EXPECT_EQ(notice.At(69), 5);
  EXPECT_EQ(notice.At(73), 256);
  EXPECT_EQ(notice.At(77), 1);
}

TEST(MessagesTest, ReadsWhatWasWritten) {
  auto sent = Written(JackPortConnectNameRequest(7, "a:out", "b:in"));
  JackRequest header;
  JackPortConnectNameRequest request;
  ASSERT_EQ(header.Read(&sent), 0);
  EXPECT_EQ(header.fType, JackRequest::kConnectNamePorts);
  // The header has been taken off by now, so the body's size must equal what is left.
  EXPECT_EQ(request.BodySize(), static_cast<int>(sent.bytes.size()));
  ASSERT_EQ(request.Read(&sent), 0);
  EXPECT_EQ(request.fRefNum, 7);
  EXPECT_STREQ(request.fSrc, "a:out");
  EXPECT_STREQ(request.fDst, "b:in");
}

TEST(MessagesTest, RefusesUnterminatedTextsAndShortMessages) {
  Recording sent;
  // Fills the whole name field, 65 bytes, and leaves no room for the closing zero.
  sent.bytes.assign(65, 'x');
  JackClientOpenRequest open;
  EXPECT_EQ(open.Read(&sent), -1);
  // One byte short of the 20 that this result needs. The zeros would read as success, so fResult
  // must keep its -1.
  sent.bytes.assign(19, '\0');
  JackClientOpenResult result;
  EXPECT_EQ(result.Read(&sent), -1);
  EXPECT_EQ(result.fResult, -1);
}

TEST(FilesTest, EveryClientNameHasItsOwnFiles) {
  EXPECT_EQ(JackFileName(JackFile::Socket, "looper"), "jack_looper");
  EXPECT_EQ(JackFileName(JackFile::Fifo, "looper"), "jack_fifo.looper");
  EXPECT_EQ(JackFileName(JackFile::Socket, "a/b %"), "jack_a%2Fb %25");
  // The server's own file goes in first, so no client name may lead to it either.
  std::set<std::string> files = {JackFileName(0)};
  // Sixty-four slashes would take 192 characters if each became "%2F". The name has to be
  // shortened and must still differ from that of 63 slashes.
  const std::string long_name(64, '/');
  const std::string names[] = {"0",
                               "%30",
                               "fifo.0",
                               "sem.0",
                               "a/b",
                               "a%2Fb",
                               "..",
                               "x",
                               "fifo.x",
                               "%66ifo.x",
                               long_name,
                               long_name.substr(1),
                               std::string(64, '%')};
  for (const std::string& name : names) {
    for (const JackFile kind : {JackFile::Socket, JackFile::Fifo, JackFile::Semaphore}) {
      const std::string file = JackFileName(kind, name.c_str());
      // insert answers false for a file that is already in the set, so any two equal names among
      // all clients and kinds are found.
      EXPECT_TRUE(files.insert(file).second) << file;
      EXPECT_LE(file.size(), 98u);
      EXPECT_EQ(file.find('/'), std::string::npos);
    }
  }
}

}  // namespace
