#include "foundation/records/chunk_file.h"

#include <gtest/gtest.h>

#include "foundation/errors/error_chain.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;

ChunkFilePtr inMemory(const Bytes& bytes) {
    CountedBuffer buffer;
    EXPECT_TRUE(allocCountedBuffer(buffer, static_cast<DWORD>(bytes.size())));
    std::copy(bytes.begin(), bytes.end(), buffer.data());
    ChunkFilePtr file;
    EXPECT_EQ(makeMemoryChunkReader(std::move(buffer), file), errors::none);
    return file;
}

ChunkFilePtr onDisk(const TempFolder& folder, const Bytes& bytes) {
    const CString path = folder.write("chunks", std::string(bytes.begin(), bytes.end()));
    ChunkFilePtr file;
    EXPECT_EQ(createChunkFile(path, CFile::modeRead, file), errors::none);
    return file;
}

TEST(ChunkFile, ReadsWhatItWrote) {
    const TempFolder folder;
    const Bytes large(CZChunkFile::maxChunkSize, 7);
    ChunkFilePtr file;
    ASSERT_EQ(createChunkFile(folder.text("chunks"), CFile::modeCreate | CFile::modeReadWrite, file),
              errors::none);
    EXPECT_EQ(file->writeChunk(0x0102, 3, "abc"), errors::none);
    EXPECT_EQ(file->writeChunk(5, 0, nullptr), errors::none);
    EXPECT_EQ(file->writeChunk(6, CZChunkFile::maxChunkSize, large.data()), errors::none);
    EXPECT_EQ(file->writeChunk(6, CZChunkFile::maxChunkSize + 1, large.data()), errors::invalidRecord);
    EXPECT_EQ(file->writeChunk(0, 3, "abc"), errors::invalidRecord);
    EXPECT_EQ(folder.read("chunks").substr(0, 11), std::string("\2\1\3\0abc\5\0\0\0", 11));

    DWORD position;
    ASSERT_EQ(file->seek(CZChunkFile::Origin::begin, 0, position), errors::none);
    WORD tag;
    WORD length;
    CZChunkFile::Data data;
    ASSERT_EQ(file->readChunk(tag, length, data), errors::none);
    EXPECT_EQ(tag, 0x0102);
    EXPECT_EQ(std::string_view(reinterpret_cast<char*>(data.get()), length), "abc");
    ASSERT_EQ(file->readChunk(tag, length, data), errors::none);
    EXPECT_EQ(data, nullptr);
    CountedBuffer buffer;
    ASSERT_EQ(file->readChunkToBuffer(tag, length, buffer), errors::none);
    EXPECT_TRUE(std::equal(large.begin(), large.end(), buffer.data(), buffer.data() + length));
    EXPECT_EQ(file->readChunk(tag, length, data), errors::endOfFile);
    EXPECT_EQ(file->close(), errors::none);
}

TEST(ChunkFile, LeavesBadChunksUnread) {
    const struct {
        const char* name;
        Bytes bytes;
        ErrorNumber error;
    } cases[]{
        {"nothing", {}, errors::endOfFile},
        {"no tag", {0, 0, 1, 0, 9}, errors::invalidRecord},
        {"too long", {1, 0, 0xF1, 0xFF, 9}, errors::invalidRecord},
        {"cut off", {1, 0, 3, 0, 9, 9}, errors::invalidRecord},
    };
    const TempFolder folder;
    for (const auto& c : cases) {
        for (const ChunkFilePtr& file : {inMemory(c.bytes), onDisk(folder, c.bytes)}) {
            SCOPED_TRACE(c.name);
            WORD tag;
            WORD length;
            CZChunkFile::Data data;
            EXPECT_EQ(file->readChunk(tag, length, data), c.error);
            DWORD position = 1;
            EXPECT_EQ(file->seek(CZChunkFile::Origin::current, 0, position), errors::none);
            EXPECT_EQ(position, 0u);
        }
    }
}

TEST(ChunkFile, FindsChunksAndFillsFixedMemory) {
    const TempFolder folder;
    const Bytes bytes{3, 0, 1, 0, 9, 4, 0, 4, 0, 'a', 'b', 'c', 'd'};
    for (const ChunkFilePtr& file : {inMemory(bytes), onDisk(folder, bytes)}) {
        char memory[8]{};
        WORD size = 2;
        clearCurrentError();
        EXPECT_FALSE(readChunkIfFits(*file, 4, memory, 8, size));
        EXPECT_EQ(getCurrentError(), nullptr);
        ASSERT_EQ(file->findChunk(4), errors::none);
        EXPECT_FALSE(readChunkIfFits(*file, 4, memory, 3, size));
        EXPECT_EQ(readChunkInto(*file, 4, memory, 5), errors::invalidRecord);
        EXPECT_EQ(readChunkIntoSized(*file, 4, memory, size), errors::none);
        EXPECT_EQ(size, 4);
        EXPECT_STREQ(memory, "ab");
        EXPECT_EQ(file->findChunk(4), errors::endOfFile);
    }
    EXPECT_EQ(inMemory(bytes)->writeChunk(1, 0, nullptr), errors::notImplemented);
}

}  // namespace
}  // namespace varnock
