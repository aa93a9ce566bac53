// The module's functions for files in memory, and for graphs in them.
#include <algorithm>
#include <mutex>

#include "charts/engine/engine_functions.h"
#include "graph.h"
#include "platform/text/code_page.h"

namespace varnock::chart {

struct RamFile {
    CString name;
    std::string bytes;
};

namespace {

// All files by their names, by which `IOopen` finds them.
struct RamFileNames {
    std::mutex lock;
    std::map<CString, RamFile*> files;
    std::uint64_t count = 0;
} ramFileNames;

constexpr std::size_t maxRamFileSize = 1 << 28;

}  // namespace

RamFile* AllocRamFile(LONG) {
    const std::lock_guard lock(ramFileNames.lock);
    auto file = std::make_unique<RamFile>(fromUtf8("RAM:" + std::to_string(++ramFileNames.count)));
    ramFileNames.files[file->name] = file.get();
    return file.release();
}

void FreeRamFile(RamFile* file) {
    if (!file) return;
    const std::lock_guard lock(ramFileNames.lock);
    ramFileNames.files.erase(file->name);
    delete file;
}

extern "C" __attribute__((visibility("default"))) const char16_t* GetRamFileName(RamFile* file) {
    return file ? file->name.c_str() : u"";
}

const BYTE* GetRamFileBuffer(RamFile* file) {
    return file ? reinterpret_cast<const BYTE*>(file->bytes.data()) : nullptr;
}

short IOopen(Path* path, const char16_t* name, short, short) {
    const std::lock_guard lock(ramFileNames.lock);
    const auto found = ramFileNames.files.find(name);
    if (!path || found == ramFileNames.files.end()) return failed;
    *path = {found->second, 0};
    return done;
}

short IOclose(Path* path) {
    return path && std::exchange(path->file, nullptr) ? done : failed;
}

LONG IOwrite(Path* path, const void* bytes, LONG count) {
    if (!path || !path->file || !bytes || count <= 0) return 0;
    const auto start = std::size_t(path->position), size = std::size_t(count);
    if (start > path->file->bytes.size() || start + size > maxRamFileSize) return 0;
    path->file->bytes.replace(start, size, static_cast<const char*>(bytes), size);
    path->position += count;
    return count;
}

LONG IOseek(Path* path, LONG offset, short origin) {
    if (!path || !path->file) return 0;
    const std::int64_t size = std::ssize(path->file->bytes);
    const std::int64_t from = origin == 2 ? size : origin == 1 ? path->position : 0;
    return path->position = LONG(std::clamp<std::int64_t>(from + offset, 0, size));
}

// Returns `failed` for exceptions, as does `Load_TIFFGraphPath`, because the report library would ignore them
// and assume success. Passes on only a lack of memory.
short Save_TIFFGraphPath(Path* path, Graph* graph, short fileNumber, short withData, short) try {
    if (!graph) return failed;
    const std::string file = graphFileOf(*graph, fileNumber, withData);
    return file.size() <= maxRamFileSize && IOwrite(path, file.data(), LONG(file.size())) ? done : failed;
} catch (const std::bad_alloc&) {
    throw;
} catch (...) {
    return failed;
}

short Load_TIFFGraphPath(Path* path, Graph* graph, short fileNumber) try {
    if (!graph || !path || !path->file) return failed;
    auto loaded =
        graphFromFile(std::string_view(path->file->bytes).substr(std::size_t(path->position)), fileNumber);
    if (!loaded) return failed;
    loaded->info = graph->info;
    *graph = std::move(*loaded);
    return done;
} catch (const std::bad_alloc&) {
    throw;
} catch (...) {
    return failed;
}

}  // namespace varnock::chart
