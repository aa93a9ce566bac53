#include "foundation/buffers/imploder.h"

#include <gtest/gtest.h>

#include <random>

#include "foundation/buffers/compression_module.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "platform/modules/loader.h"
#include "support/common_modules.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;

bool run(bool (*operation)(CZImploder&), const Bytes& input, Bytes& output, CZStatusSink* sink = nullptr) {
    CZMemoryFile source;
    source.attach(input, 0);
    CZMemoryFile destination;
    CZImploder imploder(&source, &destination, sink);
    const bool done = operation(imploder);
    output = destination.detach();
    return done;
}
bool implode(const Bytes& input, Bytes& output, CZStatusSink* sink = nullptr) {
    return run([](CZImploder& imploder) { return imploder.implode(); }, input, output, sink);
}
bool explode(const Bytes& input, Bytes& output) {
    return run([](CZImploder& imploder) { return imploder.explode(nullptr, nullptr, true, 100); }, input,
               output);
}

Bytes bytesOf(std::string_view text) {
    return {text.begin(), text.end()};
}

TEST(Imploder, ReadsThePublishedExample) {
    Bytes output;
    EXPECT_TRUE(explode({0x00, 0x04, 0x82, 0x24, 0x25, 0x8F, 0x80, 0x7F}, output));
    EXPECT_EQ(output, bytesOf("AIAIAIAIAIAIA"));
}

TEST(Imploder, RestoresWhatItHasCompressed) {
    std::mt19937 random(1);
    Bytes noise(150'000);
    for (BYTE& byte : noise) byte = static_cast<BYTE>(random());
    // Repeats earlier bytes, with many lengths and from many distances.
    Bytes mixed = bytesOf("start");
    while (mixed.size() < 300'000) {
        const std::size_t from = mixed.size() - 1 - random() % std::min<std::size_t>(mixed.size(), 5000);
        for (std::size_t left = random() % 600, place = from; left; --left) mixed.push_back(mixed[place++]);
        mixed.push_back(static_cast<BYTE>(random()));
    }
    const struct {
        const char* name;
        Bytes bytes;
        std::size_t largest;
    } cases[]{
        {"nothing", {}, 4},
        {"one byte", {7}, 6},
        {"zeros", Bytes(200'000), 1200},
        {"noise", noise, noise.size() * 9 / 8 + 8},
        {"mixed", mixed, mixed.size() / 20},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Bytes packed;
        Bytes unpacked;
        ASSERT_TRUE(implode(c.bytes, packed));
        EXPECT_LE(packed.size(), c.largest);
        ASSERT_TRUE(explode(packed, unpacked));
        EXPECT_TRUE(unpacked == c.bytes);
    }
}

TEST(Imploder, RefusesDamagedData) {
    Bytes text;
    for (int line = 0; line < 300; ++line) {
        const Bytes next = bytesOf("Line " + std::to_string(line * line) + " of the text\n");
        text.insert(text.end(), next.begin(), next.end());
    }
    Bytes packed;
    ASSERT_TRUE(implode(text, packed));
    Bytes output;
    for (std::size_t size = 0; size < packed.size() - 1; ++size) {
        EXPECT_FALSE(explode(Bytes(packed.begin(), packed.begin() + size), output)) << "cut at " << size;
    }
    for (std::size_t place = 0; place < packed.size(); ++place) {
        Bytes altered = packed;
        altered[place] ^= 0x55;
        explode(altered, output);
    }
}

TEST(Imploder, TellsFailingFilesFromDamagedData) {
    Bytes packed;
    ASSERT_TRUE(implode(Bytes(1000, 7), packed));
    const auto failureOf = [](const Bytes& input, CZFileBase& destination) {
        CZMemoryFile source;
        source.attach(input, 0);
        EXPECT_FALSE(CZImploder(&source, &destination).explode());
        return currentFailureOfMachine();
    };
    CZMemoryFile ample, full(0);
    EXPECT_EQ(failureOf(packed, full), errors::memoryFull);
    packed.resize(packed.size() / 2);
    EXPECT_EQ(failureOf(packed, ample), errors::none);
}

TEST(Imploder, ReportsItsProgressAtMostTwiceASecond) {
    struct Sink : CZStatusSink {
        int reports = 0;
        void reportScaledProgress(DWORD, DWORD expected, DWORD, WORD) override {
            EXPECT_EQ(expected, 200'000u);
            ++reports;
        }
    };
    const CountedPtr<Sink> sink(new Sink);
    Bytes output;
    ASSERT_TRUE(implode({}, output, sink.get()));
    EXPECT_EQ(sink->reports, 0);
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(implode(Bytes(200'000), output, sink.get()));
    const auto taken = std::chrono::steady_clock::now() - start;
    EXPECT_GE(sink->reports, 1);
    EXPECT_LE(sink->reports, 1 + taken / std::chrono::milliseconds(500));
}

// Calls the module directly, because the library itself uses neither text compression nor small dictionaries.
TEST(CompressionModule, CodesTextInSmallerDictionaries) {
    struct Memory {
        Bytes input;
        Bytes output;
        std::size_t position = 0;
        static unsigned read(char* buffer, unsigned* size, void* parameter) {
            auto& memory = *static_cast<Memory*>(parameter);
            const std::size_t done = std::min<std::size_t>(*size, memory.input.size() - memory.position);
            std::copy_n(memory.input.begin() + static_cast<std::ptrdiff_t>(memory.position), done, buffer);
            memory.position += done;
            return static_cast<unsigned>(done);
        }
        static unsigned write(char* buffer, unsigned* size, void* parameter) {
            auto& memory = *static_cast<Memory*>(parameter);
            memory.output.insert(memory.output.end(), buffer, buffer + *size);
            return *size;
        }
    };
    ASSERT_TRUE(loadCompressionLibrary());
    const auto work = std::make_unique<char[]>(implodeWorkSize);
    Bytes all(16'000);
    for (std::size_t place = 0; place < all.size(); ++place) {
        all[place] = static_cast<BYTE>(place / 300 % 2 ? place : place * place / 256);
    }
    for (const unsigned dictionary : {1024u, 2048u, 4096u}) {
        Memory packed{all, {}};
        ASSERT_EQ(
            callImplode(Memory::read, Memory::write, work.get(), &packed, &textCompression, &dictionary),
            compressionDone);
        Memory unpacked{packed.output, {}};
        ASSERT_EQ(callExplode(Memory::read, Memory::write, work.get(), &unpacked), compressionDone);
        EXPECT_TRUE(unpacked.output == all);
    }
    const unsigned wrong = 1000;
    Memory none;
    EXPECT_EQ(callImplode(Memory::read, Memory::write, work.get(), &none, &textCompression, &wrong),
              badDictionarySize);
}

TEST(CompressionModule, IsLookedForAgainUntilItIsFound) {
    if (hasCommonModules()) GTEST_SKIP();
    unloadCompressionLibrary();
    setCurrentInstanceFolder(u"/nowhere/");
    EXPECT_FALSE(loadCompressionLibrary());
    EXPECT_EQ(callExplode(nullptr, nullptr, nullptr, nullptr), noCompressionModule);
    setCurrentInstanceFolder({});
    EXPECT_TRUE(loadCompressionLibrary());
}

}  // namespace
}  // namespace varnock
