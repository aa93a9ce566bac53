// The codes by which records and the formatter identify area pairs, areas and sections. The code of a section
// contains that of its area, which contains that of the area pair.
#pragma once

#include "fields/report/report_interface.h"
#include "foundation/records/record_fields.h"

namespace varnock {

class ArchiveFields;

inline constexpr RecordKind areaKindCodeRecord{.tag = 155, .width = LengthWidth::one};
inline constexpr RecordKind areaCodeRecord{.tag = 156, .width = LengthWidth::one};
inline constexpr RecordKind sectionCodeRecord{.tag = 157, .width = LengthWidth::one};

struct AreaKindCode {
    AreaPairKind kind = AreaPairKind::none;
    WORD groupNumber = 0;  // counts from 0; also 0 if the area belongs to no group

    void fields(RecordFields& record);
    void readArchive(ArchiveFields& fields);
    friend bool operator==(const AreaKindCode&, const AreaKindCode&) = default;
};

struct AreaCode : AreaKindCode {
    bool isHeader = true;  // also true for the details

    void fields(RecordFields& record);
    void readArchive(ArchiveFields& fields);
    friend bool operator==(const AreaCode&, const AreaCode&) = default;
};

struct SectionCode : AreaCode {
    WORD sectionIndex = 0;  // in the area

    void fields(RecordFields& record);
    void readArchive(ArchiveFields& fields);
    friend bool operator==(const SectionCode&, const SectionCode&) = default;
};

// The place of an object: its section in report order and its index in the section. `sub` is the place inside
// a grid, for objects that are elements of one.
struct ObjectPosition {
    static constexpr WORD none = 0xFFFF;

    WORD section = none;
    WORD object = none;
    WORD sub[4] = {none, none, none, none};
    WORD flag = 0;

    bool isInsideObject() const noexcept {
        return sub[0] != none || sub[1] != none || sub[2] != none || sub[3] != none || flag != 0;
    }
};

}  // namespace varnock
