#include "foundation/records/imploded_chunks.h"

#include <gtest/gtest.h>

#include "foundation/buffers/imploder.h"
#include "foundation/files/memory_files.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;

constexpr WORD tag = 9;

Bytes imploded(const Bytes& bytes) {
    CZMemoryFile source;
    source.attach(bytes, 0);
    CZMemoryFile destination;
    EXPECT_TRUE(CZImploder(&source, &destination).implode());
    return destination.detach();
}

void addChunk(Bytes& file, WORD chunkTag, std::size_t length, const Bytes& data) {
    for (const std::size_t word : {std::size_t{chunkTag}, length}) {
        file.push_back(static_cast<BYTE>(word & 0xFF));
        file.push_back(static_cast<BYTE>(word >> 8));
    }
    file.insert(file.end(), data.begin(), data.end());
}
void addChunk(Bytes& file, const Bytes& data) {
    addChunk(file, tag, data.size(), data);
}

class ImplodedChunks : public testing::Test {
protected:
    ChunkFilePtr chunks(const Bytes& bytes) {
        ChunkFilePtr file;
        EXPECT_EQ(createChunkFile(folder_.write("chunks", std::string(bytes.begin(), bytes.end())),
                                  CFile::modeRead, file),
                  errors::none);
        return file;
    }

private:
    TempFolder folder_;
};

TEST_F(ImplodedChunks, AreDecompressedInOrder) {
    const Bytes large(200000, 7);
    const Bytes small{1, 2, 3};
    Bytes file;
    addChunk(file, imploded(large));
    addChunk(file, imploded(small));
    const std::size_t atEnd = file.size();
    addChunk(file, 5, 0, {});

    Bytes expected = large;
    expected.insert(expected.end(), small.begin(), small.end());
    CZMemoryFile output;
    EXPECT_TRUE(decompressImplodedData(*chunks(file), tag, output));
    EXPECT_EQ(output.detach(), expected);
    // The file contains no chunk with this tag.
    EXPECT_FALSE(decompressImplodedData(*chunks(file), 5 + tag, output));

    // A chunk that exceeds the allowed length is an error, not the end of the data.
    file.resize(atEnd);
    addChunk(file, tag, 65530, Bytes(65530));
    EXPECT_FALSE(decompressImplodedData(*chunks(file), tag, output));
}

TEST_F(ImplodedChunks, StayWithinTheGivenMemory) {
    const Bytes data(1000, 7);
    Bytes file;
    addChunk(file, imploded(data));
    Bytes room(1000);
    WORD length = 0;
    EXPECT_TRUE(decompressImplodedChunk(*chunks(file), tag, room, length));
    EXPECT_EQ(length, 1000);
    EXPECT_EQ(room, data);
    EXPECT_FALSE(decompressImplodedChunk(*chunks(file), tag, std::span(room).first(999), length));
    EXPECT_FALSE(decompressImplodedChunk(*chunks(Bytes(file.begin(), file.end() - 1)), tag, room, length));
    // The chunk is complete, but its compressed data ends too early.
    Bytes half = imploded(data);
    half.resize(half.size() / 2);
    file.clear();
    addChunk(file, half);
    EXPECT_FALSE(decompressImplodedChunk(*chunks(file), tag, room, length));
}

}  // namespace
}  // namespace varnock
