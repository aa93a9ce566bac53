/*
 * Gives hosts the details of a change to the report: the object concerned and values such as an
 * old text, a height or a rectangle. Each record answers getOwnerDocument and hands out its data
 * through getters that return an HRESULT. The getters share a few helpers, which refuse null out
 * pointers and look up the interface a host expects. Records that keep an old text or format copy
 * it in their constructor, so they have to be made before the change takes place.
 */
#include "model/changes/change_records.h"

#include "fields/definitions/formula_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "foundation/document/document.h"
#include "model/areas/area_pair.h"
#include "model/areas/section.h"
#include "model/document/report_document.h"
#include "model/report/host_ids.h"

namespace varnock {

namespace {

// The id of the interface through which a change record gives hosts the changed object. `Interface` is the
// interface of the record itself.
template <class Interface>
constexpr const IID& objectId = host_id::reportObject;
// A record about a field's format hands out the object as a field, not as a general report object.
template <>
constexpr const IID& objectId<IFieldFormatChange> = host_id::fieldObject;
template <>
constexpr const IID& objectId<ITextObjectChange> = host_id::textObject;
template <>
constexpr const IID& objectId<ITextChange> = host_id::textObject;

// `found` starts as null, so `out` gets a defined value even if the query fails without setting
// it. The cast relies on the COM rule that every interface starts with the methods of IUnknown.
HRESULT giveFace(CZObjectWithProxy& object, const IID& id, IUnknown** out) {
    if (!out) return E_POINTER;
    void* found = nullptr;
    const HRESULT result = object.queryProxyInterface(id, &found);
    *out = static_cast<IUnknown*>(found);
    return result;
}
// Returns the object through the interface that hosts use for objects of its class.
HRESULT giveOwnFace(CZObjectWithProxy& object, IUnknown** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    const CZProxy* proxy = object.getProxy();
    // A proxy that can't be had is reported as a lack of memory, with `out` already null.
    if (!proxy) return E_OUTOFMEMORY;
    const IID* id = proxy->getDualInterfaceId();
    // A class without a dual interface is handed out as plain IUnknown.
    return giveFace(object, id ? *id : IUnknown::iid, out);
}

// The cast doesn't check the range, so the stored value has to fit into the type that the
// interface uses.
template <class T, class Value>
HRESULT giveValue(T* out, Value value) {
    if (!out) return E_POINTER;
    *out = static_cast<T>(value);
    return S_OK;
}
// Makes a new string at each call, which by the COM rules belongs to the caller. A null result
// means that the allocation failed.
HRESULT giveText(BSTR* out, const CString& text) {
    if (!out) return E_POINTER;
    *out = allocateBstr(text);
    return *out ? S_OK : E_OUTOFMEMORY;
}
// Checks all four pointers before it writes, so a failed call leaves none of them changed.
HRESULT giveRect(const RECT& rect, LONG* left, LONG* top, LONG* right, LONG* bottom) {
    if (!left || !top || !right || !bottom) return E_POINTER;
    *left = rect.left;
    *top = rect.top;
    *right = rect.right;
    *bottom = rect.bottom;
    return S_OK;
}

}  // namespace

// --- Objects

template <class Interface>
OwnerDocument* ObjectChangeRecord<Interface>::getOwnerDocument() const {
    return target.getDocument();
}
template <class Interface>
HRESULT ObjectChangeRecord<Interface>::get_Object(IUnknown** out) {
    // The interface of the record picks the id at compile time. Interfaces without their own
    // objectId get the one for report objects.
    return giveFace(target, objectId<Interface>, out);
}
// The template's methods are defined only in this file, so each interface needs its line here. A
// record with a new interface wouldn't link without one.
template class ObjectChangeRecord<IObjectDetailsChange>;
template class ObjectChangeRecord<IObjectChange>;
template class ObjectChangeRecord<ITextObjectChange>;
template class ObjectChangeRecord<ITextChange>;
template class ObjectChangeRecord<IObjectDeletion>;
template class ObjectChangeRecord<IObjectFormatChange>;
template class ObjectChangeRecord<IFieldFormatChange>;
template class ObjectChangeRecord<IObjectRectChange>;
template class ObjectChangeRecord<IObjectInsertChange>;

HRESULT RDObjectFormatChangeData::get_IsFormatDependent(std::int16_t* out) {
    return giveValue(out, wasFormatDependent);
}

// Copies the whole format, because the object's own format is about to change. An object without a
// field format leaves oldFormat empty.
RDFieldFormatChangeData::RDFieldFormatChangeData(RDReportObject& object) : ObjectChangeRecord(object) {
    if (const RDFieldFormat* format = object.getFieldFormat())
        oldFormat = std::make_unique<RDFieldFormat>(*format);
}

HRESULT RDObjectRectChangeData::get_Section(IUnknown** out) {
    return giveFace(section, host_id::section, out);
}
HRESULT RDObjectRectChangeData::Rectangle(LONG* left, LONG* top, LONG* right, LONG* bottom) {
    return giveRect(rect, left, top, right, bottom);
}
HRESULT RDObjectRectChangeData::get_Flags(std::int16_t* out) {
    return giveValue(out, flags);
}
HRESULT RDObjectRectChangeData::get_IsFormatDependent(std::int16_t* out) {
    return giveValue(out, wasFormatDependent);
}
// Hosts get 0 here for every change.
HRESULT RDObjectRectChangeData::get_Reserved(std::int16_t* out) {
    return giveValue(out, 0);
}

HRESULT RDObjectInsertChangeData::get_Section(IUnknown** out) {
    return giveFace(section, host_id::section, out);
}
HRESULT RDObjectInsertChangeData::Rectangle(LONG* left, LONG* top, LONG* right, LONG* bottom) {
    return giveRect(rect, left, top, right, bottom);
}
HRESULT RDObjectInsertChangeData::get_Flags(std::int16_t* out) {
    return giveValue(out, flags);
}

// --- Sections, areas and groups

OwnerDocument* RDSizeChangeData::getOwnerDocument() const {
    return section.getDocument();
}
HRESULT RDSizeChangeData::get_Section(IUnknown** out) {
    return giveFace(section, host_id::section, out);
}
// The height from before the change; the present one has to be read from the section.
HRESULT RDSizeChangeData::get_OldHeight(LONG* out) {
    return giveValue(out, oldHeight);
}
HRESULT RDSizeChangeData::get_Reserved(std::int16_t* out) {
    return giveValue(out, 0);
}

OwnerDocument* RDSectionChangeData::getOwnerDocument() const {
    return section.getDocument();
}
HRESULT RDSectionChangeData::get_Section(IUnknown** out) {
    return giveFace(section, host_id::section, out);
}
// Hands out `detail` under the name that the interface has for it.
HRESULT RDSectionChangeData::get_Flag(std::int16_t* out) {
    return giveValue(out, detail);
}

OwnerDocument* RDAreaChangeData::getOwnerDocument() const {
    return area.getDocument();
}
// The area's proxy decides on the interface, unlike sections, which are asked for a fixed id.
HRESULT RDAreaChangeData::get_Area(IUnknown** out) {
    return giveOwnFace(area, out);
}

// A group is reached through its areas here, so the document comes from the header area.
OwnerDocument* RDGroupChangeData::getOwnerDocument() const {
    return group.headerArea().getDocument();
}
HRESULT RDGroupChangeData::get_HeaderArea(IUnknown** out) {
    return giveOwnFace(group.headerArea(), out);
}
HRESULT RDGroupChangeData::get_FooterArea(IUnknown** out) {
    return giveOwnFace(group.footerArea(), out);
}
HRESULT RDGroupChangeData::get_Value(std::int16_t* out) {
    return giveValue(out, value);
}

// Only report objects, sections and areas lead to a document. For any other renamed object the
// result is null, and callers have to expect that.
OwnerDocument* CZRenameChangeData::getOwnerDocument() const {
    const bool isPlaced = target.isKindOf(RDReportObject::runtimeClass) ||
                          target.isKindOf(RDSection::runtimeClass) || target.isKindOf(RDArea::runtimeClass);
    return isPlaced ? target.getDocument() : nullptr;
}
// Objects of many classes can be renamed, so hosts get plain IUnknown and have to ask it for the
// interface they need.
HRESULT CZRenameChangeData::get_Target(IUnknown** out) {
    return giveFace(target, IUnknown::iid, out);
}
HRESULT CZRenameChangeData::get_NewName(BSTR* out) {
    return giveText(out, newName);
}

// --- Fields

RDFormulaTextChangeData::RDFormulaTextChangeData(RDFormulaFieldDefinition& formula)
    : formula(formula), oldText(formula.text()), oldSyntax(formula.syntax()) {}
OwnerDocument* RDFormulaTextChangeData::getOwnerDocument() const {
    return formula.getDocument();
}
HRESULT RDFormulaTextChangeData::get_OldText(BSTR* out) {
    // Stores the formula syntax of the old text in the document, where hosts read it after this call.
    if (auto* report = dynamic_cast<RDReportDocument*>(getOwnerDocument()))
        report->setLastGetFormulaSyntax(oldSyntax);
    // The out pointer is checked only in giveText, so the syntax is stored in the document even
    // when the call then fails.
    return giveText(out, oldText);
}
HRESULT RDFormulaTextChangeData::get_Formula(IUnknown** out) {
    return giveOwnFace(formula, out);
}

RDSQLExpressionChangeData::RDSQLExpressionChangeData(RDSQLExpressionFieldDefinition& field)
    : field(field), oldText(field.sqlText()) {}
OwnerDocument* RDSQLExpressionChangeData::getOwnerDocument() const {
    return field.getDocument();
}
// Gives the text copied when the record was made, whatever the field holds by now.
HRESULT RDSQLExpressionChangeData::get_OldText(BSTR* out) {
    return giveText(out, oldText);
}
HRESULT RDSQLExpressionChangeData::get_Expression(IUnknown** out) {
    return giveOwnFace(field, out);
}

template <class Interface>
OwnerDocument* FieldChangeRecord<Interface>::getOwnerDocument() const {
    return field.getDocument();
}
template <class Interface>
HRESULT FieldChangeRecord<Interface>::get_Field(IUnknown** out) {
    // Fields come in several classes, so the proxy of the field itself names the interface to hand
    // out.
    return giveOwnFace(field, out);
}
// As with ObjectChangeRecord, an interface missing from this list has no compiled methods.
template class FieldChangeRecord<IFieldUseStart>;
template class FieldChangeRecord<IFieldUseEnd>;

// --- The report

template <class Interface>
OwnerDocument* ReportChangeRecord<Interface>::getOwnerDocument() const {
    // The record holds the document itself, so this is never null.
    return &document;
}
template <class Interface>
HRESULT ReportChangeRecord<Interface>::get_Report(IUnknown** out) {
    if (!out) return E_POINTER;
    void* found = nullptr;
    // The document answers for the report directly, without the proxy that the other records go
    // through.
    const HRESULT result = document.externalQueryInterface(host_id::report, &found);
    *out = static_cast<IUnknown*>(found);
    return result;
}
template class ReportChangeRecord<ISavedDataChange>;
template class ReportChangeRecord<IReportChange>;

}  // namespace varnock
