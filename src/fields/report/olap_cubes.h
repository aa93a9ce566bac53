// The cubes that the OLAP grids of a report show, as the report remembers them.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class OlapConnection;
class RecordFields;

// What tells one cube from another.
struct OlapCubeSource {
    CString serverType;
    // Two texts of the driver, which alone knows their meaning.
    CString driverTextA;
    CString driverName;
    CString driverTextB;
    CString cube;
    CString userName;
    // As encryptConnectionText makes it. Passwords in it never get into a file.
    CString connectionText;
};

class RDOlapCubeInfo : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDOlapCubeInfo)

    RDOlapCubeInfo() = default;
    explicit RDOlapCubeInfo(OlapCubeSource source) : source_(std::move(source)) {}

    // The report's list counts as one use, and so does each field that shows the cube.
    void addRef() noexcept { ++useCount_; }
    void release() {
        if (--useCount_ == 0) delete this;
    }
    DWORD useCount() const noexcept { return useCount_; }

    const OlapCubeSource& source() const noexcept { return source_; }
    bool matches(const OlapCubeSource& source) const;
    bool isSameCube(const RDOlapCubeInfo& other) const { return &other == this || matches(other.source_); }

    // These two kinds of servers write the names of members in their own ways.
    bool isOleDbForOlap() const;
    bool isEssbaseServer() const;

    // None until it is opened (model/olap/cube_access.h), and once the report's data has been discarded.
    const std::shared_ptr<const OlapConnection>& connection() const noexcept { return connection_; }
    void setConnection(std::shared_ptr<const OlapConnection> connection) noexcept {
        connection_ = std::move(connection);
    }
    // For a refresh: the cube is opened anew. `takeConnectionBack`: as before.
    void setConnectionAside() noexcept { formerConnection_ = std::exchange(connection_, nullptr); }
    bool hasConnectionAside() const noexcept { return formerConnection_ != nullptr; }
    void takeConnectionBack() noexcept { connection_ = std::exchange(formerConnection_, nullptr); }
    void closeConnections() noexcept { connection_ = formerConnection_ = nullptr; }
    void setConnectionText(const CString& text) { source_.connectionText = text; }

    void fields(RecordFields& record);  // record 106
    // After loading, with the version of the program that wrote the file.
    void upgradeConnectionText(WORD fileVersion);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    OlapCubeSource source_;
    // Kept for the file alone.
    CString description_;
    std::shared_ptr<const OlapConnection> connection_;
    std::shared_ptr<const OlapConnection> formerConnection_;
    DWORD useCount_ = 0;
};
using OlapCubePtr = CountedPtr<RDOlapCubeInfo>;

class RDOLAPCubeManager : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDOLAPCubeManager)

    const std::vector<OlapCubePtr>& cubes() const noexcept { return cubes_; }
    void add(OlapCubePtr cube) { cubes_.push_back(std::move(cube)); }
    // The number by which the records of fields refer to the cube: the place of the first one that is the
    // same, or else the number of cubes.
    WORD getIndex(const RDOlapCubeInfo* cube) const;
    // None beyond the end.
    RDOlapCubeInfo* getCube(WORD index) const;
    // Drops the cubes that nothing shows any more.
    void purgeUnused();

    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    // With the version of the program that wrote the file.
    ErrorNumber load(TslvStream& stream, WORD fileVersion);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    std::vector<OlapCubePtr> cubes_;
};

}  // namespace varnock
