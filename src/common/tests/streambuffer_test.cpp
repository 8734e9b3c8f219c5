/*
 * Checks a buffer that reads and writes a file through a window, with data longer than the window
 * so that it has to move. What is written replaces the file only on Close, and Discard drops it.
 * The tests cover a round trip, the reading of lines, and failures, which show in the error flags,
 * in IsOpen, in the result of Close or in the log.
 */
#include "common/streambuffer.h"

#include "iface/globals.h"
#include "logcapture.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

constexpr char kPath[] = "c:/content/village/cache.data";
constexpr int kNumbers = 40000; // more than two windows

TEST(StreamBuffer, ReadsBackWhatItWrote) {
    TestWorkspace workspace{{"content/village/cache.data", "old"}};
    CUtlStreamBuffer out(kPath, nullptr, 0);
    // Holds the place for the count that is written over it after seeking back, when the window
    // has long moved on.
    out.PutInt(0);
    for (int i = 1; i < kNumbers; ++i) out.PutInt(i);
    out.PutString(std::string(100000, 'x')); // longer than a window
    out.PutString("end");
    EXPECT_TRUE(out.SeekPut(CUtlBuffer::SEEK_HEAD, 0));
    out.PutInt(kNumbers);
    EXPECT_EQ(workspace.Read("content/village/cache.data"), "old") << "until it is closed";
    EXPECT_TRUE(out.Close());

    CUtlStreamBuffer in(kPath, nullptr, CUtlBuffer::READ_ONLY);
    // 160000 bytes of numbers, then 100001 and 4 for the strings, each with its terminating zero.
    EXPECT_EQ(in.Size(), 4 * kNumbers + 100001 + 4);
    EXPECT_EQ(in.GetInt(), kNumbers);
    // ASSERT stops at the first wrong number, since all later ones would likely be wrong too.
    for (int i = 1; i < kNumbers; ++i) ASSERT_EQ(in.GetInt(), i);
    EXPECT_EQ(in.GetString(), std::string(100000, 'x'));
    // The length of 4 includes the terminating zero. Peeking doesn't move the position, so
    // GetString still reads the same text.
    EXPECT_EQ(in.PeekGet(), std::string_view("end", 4));
    EXPECT_EQ(in.GetString(), "end");
    EXPECT_TRUE(in.IsValid());
    EXPECT_EQ(in.GetBytesRemaining(), 0);

    EXPECT_TRUE(in.SeekGet(CUtlBuffer::SEEK_HEAD, 4 * 7));
    EXPECT_EQ(in.GetInt(), 7);
    // Two bytes are left where an int needs four: the result is 0 and only the overflow flag is
    // set.
    EXPECT_TRUE(in.SeekGet(CUtlBuffer::SEEK_TAIL, -2));
    EXPECT_EQ(in.GetInt(), 0) << "past the end";
    EXPECT_EQ(in.GetErrors(), CUtlBuffer::GET_OVERFLOW);

    // Each number takes 4 bytes, so number 7 lies at byte 28, the starting position given here. It
    // must hold whether the file is opened at once or on first use.
    for (const bool delayOpen : {false, true})
        EXPECT_EQ(CUtlStreamBuffer(kPath, nullptr, CUtlBuffer::READ_ONLY, delayOpen, 0, 4 * 7).GetInt(), 7);
}

TEST(StreamBuffer, ReadsLines) {
    const std::string blanks(70000, ' ');
    TestWorkspace workspace{{"content/village/cache.data", "first\r\n" + blanks + "second\nlast"}};
    CUtlStreamBuffer in(kPath, nullptr, CUtlBuffer::READ_ONLY);
    std::string line;
    EXPECT_TRUE(in.GetLine(&line));
    EXPECT_EQ(line, "first");
    // Skips the whole run of 70000 blanks, so the next line starts at "second".
    EXPECT_TRUE(in.EatWhiteSpace());
    EXPECT_TRUE(in.GetLine(&line));
    EXPECT_EQ(line, "second");
    // The last line counts even without a line break; only the call after it fails.
    EXPECT_TRUE(in.GetLine(&line));
    EXPECT_EQ(line, "last");
    EXPECT_FALSE(in.GetLine(&line));
}

TEST(StreamBuffer, ReportsWhatFails) {
    TestWorkspace workspace{{"content/village/locked.data", "old"}};
    LogCapture log;
    EXPECT_FALSE(CUtlStreamBuffer("missing.data", "CONTENT", CUtlBuffer::READ_ONLY).IsOpen());

    CUtlStreamBuffer delayed("missing.data", "CONTENT", CUtlBuffer::READ_ONLY, true);
    // A delayed buffer calls itself open until the first access tries the file. That read gives 0,
    // sets the error flag and ends the open state.
    EXPECT_TRUE(delayed.IsOpen());
    EXPECT_EQ(delayed.GetInt(), 0);
    EXPECT_TRUE(delayed.GetErrors() & CUtlBuffer::FILE_OPEN_ERROR);
    EXPECT_FALSE(delayed.IsOpen());

    // Closing a buffer without any writes succeeds, but leaves no file behind.
    EXPECT_TRUE(CUtlStreamBuffer(kPath, nullptr, 0).Close());
    EXPECT_FALSE(g_pFullFileSystem->FileExists(kPath)) << "nothing was written";
    CUtlStreamBuffer discarded(kPath, nullptr, 0);
    // More than a window is written, so data that had to leave memory mustn't show up under the
    // target's name either.
    discarded.PutString(std::string(100000, 'x'));
    discarded.Discard();
    EXPECT_FALSE(g_pFullFileSystem->FileExists(kPath));

    g_pFullFileSystem->SetFileWritable("c:/content/village/locked.data", false);
    CUtlStreamBuffer locked("c:/content/village/locked.data", nullptr, 0, true);
    locked.PutInt(1);
    // With the delayed opening, Close is where the caller learns that the file couldn't be
    // replaced.
    EXPECT_FALSE(locked.Close());
    EXPECT_EQ(workspace.Read("content/village/locked.data"), "old");

    // Text mode is refused in the constructor, so the buffer is neither open nor valid.
    CUtlStreamBuffer text(kPath, nullptr, CUtlBuffer::TEXT_BUFFER);
    EXPECT_FALSE(text.IsOpen());
    EXPECT_FALSE(text.IsValid());
    EXPECT_NE(log.text.find("does not support TEXT_BUFFER"), std::string::npos) << log.text;
}

} // namespace
