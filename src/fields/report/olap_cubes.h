// The cubes that a report's OLAP grids show, as the report stores them.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class OlapConnection;
class RecordFields;

// The properties that identify a cube.
struct OlapCubeSource {
    CString serverType;
    // `driverTextA` and `driverTextB` have a meaning only for the driver.
    CString driverTextA;
    CString driverName;
    CString driverTextB;
    CString cube;
    CString userName;
    // In the form of `encryptConnectionText`. Passwords in it are never saved to files.
    CString connectionText;
};

class RDOlapCubeInfo : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDOlapCubeInfo)

    RDOlapCubeInfo() = default;
    explicit RDOlapCubeInfo(OlapCubeSource source) : source_(std::move(source)) {}

    // Counts references: one from the report's list, and one from each field that shows the cube.
    void addRef() noexcept { ++useCount_; }
    void release() {
        if (--useCount_ == 0) delete this;
    }
    DWORD useCount() const noexcept { return useCount_; }

    const OlapCubeSource& source() const noexcept { return source_; }
    bool matches(const OlapCubeSource& source) const;
    bool isSameCube(const RDOlapCubeInfo& other) const { return &other == this || matches(other.source_); }

    // These two kinds of servers write the names of members in their own forms.
    bool isOleDbForOlap() const;
    bool isEssbaseServer() const;

    // Null until the connection is opened (model/olap/cube_access.h), and after the report's data was
    // discarded.
    const std::shared_ptr<const OlapConnection>& connection() const noexcept { return connection_; }
    void setConnection(std::shared_ptr<const OlapConnection> connection) noexcept {
        connection_ = std::move(connection);
    }
    // Sets the connection aside before a refresh, which opens a new one. `restoreConnection` restores it.
    void setConnectionAside() noexcept { formerConnection_ = std::exchange(connection_, nullptr); }
    bool hasConnectionAside() const noexcept { return formerConnection_ != nullptr; }
    void restoreConnection() noexcept { connection_ = std::exchange(formerConnection_, nullptr); }
    void closeConnections() noexcept { connection_ = formerConnection_ = nullptr; }
    void setConnectionText(const CString& text) { source_.connectionText = text; }

    void fields(RecordFields& record);
    // Converts the loaded connection text to the current form. `fileVersion` is the version of the program
    // that wrote the file.
    void upgradeConnectionText(WORD fileVersion);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    OlapCubeSource source_;
    // Unused, but saved again with the report.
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
    // Returns the index of the first equal cube, or the number of cubes if there is none. Fields in report
    // files refer to their cube by this index.
    WORD getIndex(const RDOlapCubeInfo* cube) const;
    // Returns null past the end.
    RDOlapCubeInfo* getCube(WORD index) const;
    // Removes the cubes that are no longer shown.
    void purgeUnused();

    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    // `fileVersion` is the version of the program that wrote the file.
    ErrorNumber load(TslvStream& stream, WORD fileVersion);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    std::vector<OlapCubePtr> cubes_;
};

}  // namespace varnock
