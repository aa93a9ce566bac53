// Object instances. An instance is the data that a chart, map or grid stores for one group of one data
// source.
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

// Identifies an instance by its object, group and data source.
struct DSObjectInstanceKey {
    RDReportObject* object = nullptr;
    std::vector<LONG> groupNumbers;
    std::vector<CString> strings;
    DSDataSourceBase* dataSource = nullptr;

    // Sets the key for the cursor's current record.
    ErrorNumber build(RecordCursor& cursor, RDReportObject& forObject);
    // Drill-downs and the source whose records they show count as equal, because they share instances.
    bool isEqual(const DSObjectInstanceKey& other) const;
    // Returns the same number for equal keys.
    std::size_t hash() const;
    // Saves or loads the key. The record's stream must have a document.
    void fields(RecordFields& record);
};

// The base class of all instances. Those of charts, maps and OLAP grids are created by the names of their
// classes: "DSChartInstance", "DSMapInstance" and "DSOlapGridInstance".
class DSObjectInstance : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(DSObjectInstance)

    ~DSObjectInstance() override;

    const DSObjectInstanceKey& key() const noexcept { return key_; }
    // Returns the name under which the report shows the group that contains the chart or map. Empty until a
    // cursor has requested the instance.
    const CString& groupName() const noexcept { return groupName_; }
    // Whether the instance came from saved data. Only such instances are saved again.
    bool isFilled() const noexcept { return filled_; }
    // Returns the generation that the data source had when the instance was last requested.
    DWORD stamp() const noexcept { return stamp_; }
    DWORD updateStamp();

    // If the grid is deleted, the instance's dependants receive hint::deleted.
    virtual void setValueGrid(CZObjectWithDependencies* grid);
    CZObjectWithDependencies* valueGrid() const noexcept { return valueGrid_; }
    bool hasValueGrid() const noexcept { return valueGrid_ != nullptr; }
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    // Called once a new instance has its key.
    virtual ErrorNumber initialise() { return errors::none; }
    virtual void applyStyle(const CZObject& style) = 0;
    // Returns the size of the cached pictures in bytes.
    virtual std::size_t getMemoryUse() const = 0;
    virtual void releaseCache() = 0;
    // Whether the instance has anything that the object's definition doesn't contain, such as a style.
    virtual bool hasOwnState() const = 0;
    // Loads everything that `save` has stored for this instance, including the record that `keyRecord` loads.
    virtual ErrorNumber load(TslvStream& stream) = 0;

protected:
    DSObjectInstance() = default;
    // Saves or loads the key's record. Loading marks the instance as filled.
    void keyRecord(RecordFields& record);

private:
    friend class DSObjectInstanceManager;

    // Sets the group's name from the cursor's current record.
    void nameGroup(RecordCursor& cursor);

    DSObjectInstanceKey key_;
    CString groupName_;
    CZObjectWithDependencies* valueGrid_ = nullptr;
    DWORD stamp_ = 0;
    bool filled_ = false;
};

// The instance of a cross-tab, which has no data of its own.
class DSGridInstance : public DSObjectInstance {
    VARNOCK_RUNTIME_CLASS(DSGridInstance)

    void applyStyle(const CZObject&) override {}
    std::size_t getMemoryUse() const override { return 0; }
    void releaseCache() override {}
    bool hasOwnState() const override { return false; }
    ErrorNumber load(TslvStream&) override { return errors::none; }
};

}  // namespace varnock
