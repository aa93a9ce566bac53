// The specified groups, which a report's author makes by hand: each has a name and a formula that selects its
// records.
#pragma once

#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/text/string.h"

namespace varnock {

class ArchiveFields;
class RecordFields;

class RDValueRange : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDValueRange)

    RDValueRange() = default;
    RDValueRange(CString rangeName, CString formulaText)
        : name(std::move(rangeName)), formula(std::move(formulaText)) {}

    bool isEqual(const CZObject& other) const override;
    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

    CString name;
    CString formula;
};

// What happens to the records that are in none of the groups.
enum class OthersMode : LONG { oneGroup = 0, discard = 1, keepOwnGroups = 2 };

class RDValueRangeList : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDValueRangeList)

    bool isEqual(const CZObject& other) const override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Reads or writes the list in the saved data of the oldest files.
    ErrorNumber serializeArchive(CArchive& archive);

    std::vector<RDValueRange> ranges;
    OthersMode othersMode = OthersMode::oneGroup;

private:
    void dropUnknownMode() {
        if (othersMode < OthersMode::oneGroup || othersMode > OthersMode::keepOwnGroups) {
            othersMode = OthersMode::oneGroup;
        }
    }
};

}  // namespace varnock
