// Compares writing and reading compound files with libgsf: 10,000 streams of 4 KiB, and one stream of 200 MiB
// in pieces of 64 KiB.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <gsf/gsf-infile-msole.h>
#include <gsf/gsf-infile.h>
#include <gsf/gsf-input-stdio.h>
#include <gsf/gsf-outfile-msole.h>
#include <gsf/gsf-outfile.h>
#include <gsf/gsf-output-stdio.h>
#include <unistd.h>

#include <filesystem>

#include "platform/files/native_path.h"
#include "platform/storage/storage.h"
#include "platform/text/code_page.h"

namespace varnock {
namespace {

// `pieces` counts the writes or reads for each stream, not for the whole file.
struct Shape {
    int streams;
    std::size_t pieces;
    std::size_t pieceSize;

    // The factors are multiplied as `std::size_t`: 10,000 * 1 * 4096 is 40,960,000 bytes, and 1 *
    // 3200 * 65536 is 209,715,200 bytes, or 200 MiB.
    std::int64_t bytes() const { return static_cast<std::int64_t>(streams * pieces * pieceSize); }
};
constexpr Shape manyStreams{10'000, 1, 4096};
constexpr Shape oneStream{1, 3200, 65536};

// Both libraries use this one path, which works because the benchmarks run one after another and
// each removes the file when it is done.
const std::string filePath = (std::filesystem::temp_directory_path() / "storage_bench.tmp").native();
// Stream 7 is named "Binary Data 7l". The longest name here has 17 characters, within the 31 that
// a compound file allows.
std::string nameOf(int stream) {
    return "Binary Data " + std::to_string(stream) + "l";
}

// Unlike `assert`, this evaluates its argument in every build, which matters because the arguments
// are the very calls that are measured.
void check(bool isGood) {
    if (!isGood) std::abort();
}

// Has the same two static functions as `Libgsf`, with the same parameters, so that the templates
// below can take either as `Library`.
struct Ours {
    static void write(const Shape& shape, const std::vector<BYTE>& piece) {
        CountedPtr<IStorage> root;
        constexpr DWORD mode = stgm::readWrite | stgm::shareExclusive | stgm::create;
        // Only the root is transacted. What is written to the streams becomes part of the file
        // with the commit at the end.
        check(StgCreateDocfile(textFromNative(filePath), mode | stgm::transacted, root.out()) == S_OK);
        for (int stream = 0; stream < shape.streams; ++stream) {
            // Declared inside the loop, so that each stream is released before the next one is
            // created.
            CountedPtr<IStream> out;
            check(root->CreateStream(fromUtf8(nameOf(stream)), mode, out.out()) == S_OK);
            for (std::size_t index = 0; index < shape.pieces; ++index) {
                check(out->Write(piece.data(), static_cast<ULONG>(piece.size()), nullptr) == S_OK);
            }
        }
        // Without this commit, releasing the transacted root would discard all streams.
        check(root->Commit(commitDefault) == S_OK);
    }

    static void read(const Shape& shape, std::vector<BYTE>& piece) {
        CountedPtr<IStorage> root;
        constexpr DWORD mode = stgm::read | stgm::shareExclusive;
        check(StgOpenStorage(textFromNative(filePath), mode, root.out()) == S_OK);
        for (int stream = 0; stream < shape.streams; ++stream) {
            CountedPtr<IStream> in;
            check(root->OpenStream(fromUtf8(nameOf(stream)), mode, in.out()) == S_OK);
            for (std::size_t index = 0; index < shape.pieces; ++index) {
                ULONG done = 0;
                check(in->Read(piece.data(), static_cast<ULONG>(piece.size()), &done) == S_OK);
                // A read can succeed with fewer bytes than requested, so the count is checked as
                // well as the result.
                check(done == piece.size());
            }
        }
    }
};

// Does the same work as `Ours` with the same names and pieces. The objects of the library are
// counted references, so each one is released by hand.
struct Libgsf {
    static void write(const Shape& shape, const std::vector<BYTE>& piece) {
        GsfOutput* const file = gsf_output_stdio_new(filePath.c_str(), nullptr);
        GsfOutfile* const root = gsf_outfile_msole_new(file);
        for (int stream = 0; stream < shape.streams; ++stream) {
            GsfOutput* const out = gsf_outfile_new_child(root, nameOf(stream).c_str(), false);
            for (std::size_t index = 0; index < shape.pieces; ++index) {
                check(gsf_output_write(out, piece.size(), piece.data()));
            }
            // A child must be closed before its root, because closing the root completes the file
            // with its directory and tables.
            check(gsf_output_close(out));
            g_object_unref(out);
        }
        check(gsf_output_close(GSF_OUTPUT(root)));
        g_object_unref(root);
        g_object_unref(file);
        // Waits until the file is on the disk, as a commit of our own storage does.
        const int descriptor = ::open(filePath.c_str(), O_RDWR);
        // Also catches a failed `open`, since `fsync` fails for the descriptor -1.
        check(::fsync(descriptor) == 0);
        ::close(descriptor);
    }

    static void read(const Shape& shape, std::vector<BYTE>& piece) {
        GsfInput* const file = gsf_input_stdio_new(filePath.c_str(), nullptr);
        GsfInfile* const root = gsf_infile_msole_new(file, nullptr);
        for (int stream = 0; stream < shape.streams; ++stream) {
            GsfInput* const in = gsf_infile_child_by_name(root, nameOf(stream).c_str());
            for (std::size_t index = 0; index < shape.pieces; ++index) {
                // Passing a buffer makes the library copy the bytes there, as our own read does.
                // It returns null when it can't supply the whole piece, so no count is needed.
                check(gsf_input_read(in, piece.size(), piece.data()) != nullptr);
            }
            g_object_unref(in);
        }
        g_object_unref(root);
        g_object_unref(file);
    }
};

// The piece is made before the loop and the file is removed after it, so neither is timed.
// Repeated iterations replace the same file.
template <class Library>
void write(benchmark::State& state, const Shape& shape) {
    const std::vector<BYTE> piece(shape.pieceSize, 0x5A);
    for (auto unused : state) Library::write(shape, piece);
    state.SetBytesProcessed(state.iterations() * shape.bytes());
    std::filesystem::remove(filePath);
}

template <class Library>
void read(benchmark::State& state, const Shape& shape) {
    std::vector<BYTE> piece(shape.pieceSize, 0x5A);
    // Each library reads a file that it has written itself, and this writing isn't timed.
    Library::write(shape, piece);
    for (auto unused : state) Library::read(shape, piece);
    state.SetBytesProcessed(state.iterations() * shape.bytes());
    std::filesystem::remove(filePath);
}

// The arguments are the function and its shape; the library passes the shape on after the state.
// Real time is used because waiting for the disk takes hardly any processor time.
template <class... Shaped>
void enter(const char* name, Shaped... arguments) {
    benchmark::RegisterBenchmark(name, arguments...)->UseRealTime()->Unit(benchmark::kMillisecond);
}

// Registers the benchmarks while static objects are initialized, before `main` runs them. The
// value itself only gives the initializer something to return.
const bool entered = [] {
    enter("write 10,000 streams: ours", write<Ours>, manyStreams);
    enter("write 10,000 streams: libgsf", write<Libgsf>, manyStreams);
    enter("read 10,000 streams: ours", read<Ours>, manyStreams);
    enter("read 10,000 streams: libgsf", read<Libgsf>, manyStreams);
    enter("write 200 MiB: ours", write<Ours>, oneStream);
    enter("write 200 MiB: libgsf", write<Libgsf>, oneStream);
    enter("read 200 MiB: ours", read<Ours>, oneStream);
    enter("read 200 MiB: libgsf", read<Libgsf>, oneStream);
    return true;
}();

}  // namespace
}  // namespace varnock
