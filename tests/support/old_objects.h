// Writes objects in the archive form of the oldest report files.
#pragma once

#include <functional>

#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "platform/objects/archive.h"

namespace varnock {

inline constexpr WORD firstArchiveVersion = 0x0500;

// Writes itself to an archive under the name of a stored class, whose reading code can then be tested.
class OldObject : public CObject {
public:
    OldObject(const char* name, std::function<void(CArchive&)> write)
        : record_{name, 0, 0, []() -> CObject* { return nullptr; }, &CObject::runtimeClass},
          write_(std::move(write)) {}

    const CRuntimeClass& GetRuntimeClass() const noexcept override { return record_; }
    void Serialize(CArchive& archive) override { write_(archive); }

private:
    CRuntimeClass record_;
    std::function<void(CArchive&)> write_;
};

inline void writeNumbers(CArchive& out, std::initializer_list<LONG> numbers) {
    for (const LONG value : numbers) out.writeValue(value);
}
inline void writeWords(CArchive& out, std::initializer_list<WORD> words) {
    for (const WORD value : words) out.writeValue(value);
}

// Writes what all report objects begin with. The height is -720.
inline void writeReportObjectPart(CArchive& out, const CObject* container = nullptr,
                                  std::initializer_list<const CObject*> connections = {}) {
    out.writeValue(firstArchiveVersion);
    out.WriteObject(container);
    out.writeValue(static_cast<DWORD>(connections.size()));
    for (const CObject* connection : connections) out.WriteObject(connection);
    writeNumbers(out, {0, 1440, -720, 0, 0, 0, 0});
    out.WriteObject(nullptr);
    out.WriteObject(nullptr);
}

// An archive that contains what `write` writes, opened for reading.
class OldArchive {
public:
    explicit OldArchive(const std::function<void(CArchive&)>& write) {
        CArchive out(file_.getFile(), CArchive::Mode::store);
        write(out);
        out.close();
        EXPECT_EQ(file_.seekToBegin(), errors::none);
        in_.emplace(file_.getFile(), CArchive::Mode::load);
    }
    CArchive& in() { return *in_; }

private:
    CZMemoryFile file_;
    std::optional<CArchive> in_;
};

}  // namespace varnock
