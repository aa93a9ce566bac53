// Records that describe changes of a report. Each operation announces its change with the report's change
// number and one of these records, which is on the operation's stack. Old values are copied before the
// change.
#pragma once

#include <memory>

#include "fields/formats/field_format.h"
#include "foundation/automation/change_data.h"
#include "model/changes/change_records_interfaces.h"

namespace varnock {

class CZDoc;
class CZNamedObjectWithProxy;
class CZObjectWithProxy;
class RDArea;
class RDAreaPair;
class RDFieldObject;
class RDFormulaFieldDefinition;
class RDReportObject;
class RDSection;
class RDSQLExpressionFieldDefinition;

// A record with the interface through which hosts read it.
template <class Interface>
class ChangeRecord : public Implements<CZChangeData, Interface> {
public:
    const InterfaceDescription* getDualInterface() const override { return &Interface::description; }
};

// Describes a change of one object.
template <class Interface>
class ObjectChangeRecord : public ChangeRecord<Interface> {
public:
    explicit ObjectChangeRecord(RDReportObject& object) : target(object) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Object(IUnknown** out) override;

    RDReportObject& target;
};
using CZTargetChangeData = ObjectChangeRecord<IObjectDetailsChange>;
using CZTargetChangeData2 = ObjectChangeRecord<IObjectChange>;
using RDTextObjectChangeData = ObjectChangeRecord<ITextObjectChange>;
using RDTextObjectChangeData2 = ObjectChangeRecord<ITextChange>;

// Announces that the object is about to be deleted.
class RDObjectChangeData : public ObjectChangeRecord<IObjectDeletion> {
public:
    RDObjectChangeData(RDReportObject& object, bool fromStructure)
        : ObjectChangeRecord(object), fromStructure(fromStructure) {}

    // Whether the object is deleted because something else is deleted or replaced.
    bool fromStructure;
};

class RDObjectFormatChangeData : public ObjectChangeRecord<IObjectFormatChange> {
public:
    RDObjectFormatChangeData(RDReportObject& object, bool wasFormatDependent)
        : ObjectChangeRecord(object), wasFormatDependent(wasFormatDependent) {}
    HRESULT get_IsFormatDependent(std::int16_t* out) override;

    bool wasFormatDependent;
};

class RDFieldFormatChangeData : public ObjectChangeRecord<IFieldFormatChange> {
public:
    // Copies the object's field format.
    explicit RDFieldFormatChangeData(RDReportObject& object);

    std::unique_ptr<RDFieldFormat> oldFormat;
};

// The object was moved or resized. The section and the rectangle, which includes the border, are the old
// ones.
class RDObjectRectChangeData : public ObjectChangeRecord<IObjectRectChange> {
public:
    RDObjectRectChangeData(RDReportObject& object, RDSection& section, const RECT& rect, WORD flags,
                           bool wasFormatDependent)
        : ObjectChangeRecord(object),
          section(section),
          rect(rect),
          flags(flags),
          wasFormatDependent(wasFormatDependent) {}
    HRESULT get_Section(IUnknown** out) override;
    HRESULT Rectangle(LONG* left, LONG* top, LONG* right, LONG* bottom) override;
    HRESULT get_Flags(std::int16_t* out) override;
    HRESULT get_IsFormatDependent(std::int16_t* out) override;
    HRESULT get_Reserved(std::int16_t* out) override;

    RDSection& section;
    RECT rect;
    WORD flags;  // flags of the call that moved the object
    bool wasFormatDependent;
};

class RDObjectInsertChangeData : public ObjectChangeRecord<IObjectInsertChange> {
public:
    RDObjectInsertChangeData(RDSection& section, RDReportObject& object, const RECT& rect, WORD flags)
        : ObjectChangeRecord(object), section(section), rect(rect), flags(flags) {}
    HRESULT get_Section(IUnknown** out) override;
    HRESULT Rectangle(LONG* left, LONG* top, LONG* right, LONG* bottom) override;
    HRESULT get_Flags(std::int16_t* out) override;

    RDSection& section;
    RECT rect;
    WORD flags;
};

class RDSizeChangeData : public ChangeRecord<ISizeChange> {
public:
    RDSizeChangeData(RDSection& section, LONG oldHeight) : section(section), oldHeight(oldHeight) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Section(IUnknown** out) override;
    HRESULT get_OldHeight(LONG* out) override;
    HRESULT get_Reserved(std::int16_t* out) override;

    RDSection& section;
    LONG oldHeight;
};

class RDSectionChangeData : public ChangeRecord<ISectionChange> {
public:
    // If the section is deleted, `detail` says whether its objects are deleted too. If an option is changed,
    // `detail` says whether the option is the section's visibility.
    RDSectionChangeData(RDSection& section, bool detail) : section(section), detail(detail) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Section(IUnknown** out) override;
    HRESULT get_Flag(std::int16_t* out) override;

    RDSection& section;
    bool detail;
};

class RDAreaChangeData : public ChangeRecord<IAreaChange> {
public:
    explicit RDAreaChangeData(RDArea& area) : area(area) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Area(IUnknown** out) override;

    RDArea& area;
};

class RDGroupChangeData : public ChangeRecord<IGroupChange> {
public:
    explicit RDGroupChangeData(RDAreaPair& group, WORD value = 1) : group(group), value(value) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_HeaderArea(IUnknown** out) override;
    HRESULT get_FooterArea(IUnknown** out) override;
    HRESULT get_Value(std::int16_t* out) override;

    RDAreaPair& group;
    WORD value;
};

// A report object, section or area has a new name.
class CZRenameChangeData : public ChangeRecord<IRenameChange> {
public:
    CZRenameChangeData(CZNamedObjectWithProxy& target, CString newName)
        : target(target), newName(std::move(newName)) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Target(IUnknown** out) override;
    HRESULT get_NewName(BSTR* out) override;

    CZNamedObjectWithProxy& target;
    CString newName;
};

class RDFormulaTextChangeData : public ChangeRecord<IFormulaTextChange> {
public:
    // Copies the formula's current text and syntax.
    explicit RDFormulaTextChangeData(RDFormulaFieldDefinition& formula);
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_OldText(BSTR* out) override;
    HRESULT get_Formula(IUnknown** out) override;

    RDFormulaFieldDefinition& formula;
    CString oldText;
    QVFormulaSyntax oldSyntax;
};

class RDSQLExpressionChangeData : public ChangeRecord<ISQLExpressionChange> {
public:
    explicit RDSQLExpressionChangeData(RDSQLExpressionFieldDefinition& field);
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_OldText(BSTR* out) override;
    HRESULT get_Expression(IUnknown** out) override;

    RDSQLExpressionFieldDefinition& field;
    CString oldText;
};

// Describes a change of the report as a whole.
template <class Interface>
class ReportChangeRecord : public ChangeRecord<Interface> {
public:
    explicit ReportChangeRecord(CZDoc& document) : document(document) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Report(IUnknown** out) override;

    CZDoc& document;
};
using RDReportChangeData = ReportChangeRecord<ISavedDataChange>;
using RDReportChangeData2 = ReportChangeRecord<IReportChange>;

// The first use of a field has begun, or the last one has ended.
template <class Interface>
class FieldChangeRecord : public ChangeRecord<Interface> {
public:
    explicit FieldChangeRecord(RDFieldDefinition& field) : field(field) {}
    OwnerDocument* getOwnerDocument() const override;
    HRESULT get_Field(IUnknown** out) override;

    RDFieldDefinition& field;
};
using RDFieldDefinitionChangeData = FieldChangeRecord<IFieldUseStart>;
using RDFieldDefinitionChangeData2 = FieldChangeRecord<IFieldUseEnd>;

}  // namespace varnock
