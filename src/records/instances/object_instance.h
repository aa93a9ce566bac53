// What a chart, map or grid keeps for one group of one data source.
#pragma once

#include <memory>
#include <vector>

#include "foundation/objects/observed_ptr.h"
#include "platform/text/string.h"

namespace varnock {

class DSDataSourceBase;
class RDReportDefinition;
class RDReportObject;
class RecordCursor;
class RecordFields;

// Which object, in which group.
struct DSObjectInstanceKey {
    RDReportObject* object = nullptr;
    std::vector<LONG> groupNumbers;
    std::vector<CString> strings;
    DSDataSourceBase* dataSource = nullptr;

    // For the cursor's current record.
    ErrorNumber build(RecordCursor& cursor, RDReportObject& forObject);
    // Drill-downs share the instances of the source whose records they show.
    bool isEqual(const DSObjectInstanceKey& other) const;
    // The same for equal keys.
    std::size_t hash() const;
    // The record's stream must know its document.
    void fields(RecordFields& record);
};

// The kinds for charts, maps and OLAP grids live with those, and are made by their class names:
// "DSChartInstance", "DSMapInstance" and "DSOlapGridInstance".
class DSObjectInstance : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(DSObjectInstance)

    ~DSObjectInstance() override;

    const DSObjectInstanceKey& key() const noexcept { return key_; }
    // The name under which the report shows the group around a chart or map; empty until a cursor has asked
    // for the instance.
    const CString& groupName() const noexcept { return groupName_; }
    // It came from saved data; only such instances are saved again.
    bool isFilled() const noexcept { return filled_; }
    // The generation of its data source when it was last handed out.
    DWORD stamp() const noexcept { return stamp_; }
    DWORD updateStamp();

    // When the grid ends, the instance's dependants hear hint::deleted.
    virtual void setValueGrid(CZObjectWithDependencies* grid);
    CZObjectWithDependencies* valueGrid() const noexcept { return valueGrid_; }
    bool hasValueGrid() const noexcept { return valueGrid_ != nullptr; }
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // Called once a new instance has its key.
    virtual ErrorNumber initialise() { return errors::none; }
    virtual void applyStyle(const CZObject& style) = 0;
    // Bytes of cached pictures.
    virtual std::size_t getMemoryUse() const = 0;
    virtual void releaseCache() = 0;
    // A style or the like that the object's definition doesn't have.
    virtual bool hasOwnState() const = 0;
    // Its own records, with that of the key (`keyRecord`) between them.
    virtual ErrorNumber load(TslvStream& stream) = 0;

protected:
    DSObjectInstance() = default;
    // For `save` and `load`. Loading marks the instance filled.
    void keyRecord(RecordFields& record);

private:
    friend class DSObjectInstanceManager;

    // For the cursor's current record.
    void nameGroup(RecordCursor& cursor);

    DSObjectInstanceKey key_;
    CString groupName_;
    CZObjectWithDependencies* valueGrid_ = nullptr;
    DWORD stamp_ = 0;
    bool filled_ = false;
};

// A cross-tab's, which has nothing of its own to keep.
class DSGridInstance : public DSObjectInstance {
    VARNOCK_RUNTIME_CLASS(DSGridInstance)

    void applyStyle(const CZObject&) override {}
    std::size_t getMemoryUse() const override { return 0; }
    void releaseCache() override {}
    bool hasOwnState() const override { return false; }
    ErrorNumber load(TslvStream&) override { return errors::none; }
};

}  // namespace varnock
