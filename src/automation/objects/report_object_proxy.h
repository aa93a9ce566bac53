// The members of every report object that hosts see. The classes for each kind of object derive from these.
#pragma once

#include <functional>

#include "automation/formats/condition_formulas.h"
#include "automation/formats/options.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/changes.h"
#include "automation/frame/member_rows.h"
#include "automation/objects/report_objects_faces.h"
#include "model/objects/report_object.h"

namespace varnock {

class RDDrawingObject;

// The least width and height of an object in twips, except for lines and boxes.
inline constexpr LONG minObjectLength = 60;

RDSection& sectionOf(const RDReportObject& object);
// Moves the object to `rect`, and makes its section taller if necessary.
void moveObject(RDReportObject& object, const RECT& rect);
// Moves both ends of a line or box, and makes their sections high enough. `end` is relative to the top of the
// section in which the object ends.
void moveEnds(RDDrawingObject& drawing, POINT start, POINT end);
// Returns the section in which a line or box ends. If that isn't known, it is the object's own section.
RDSection& endSectionOf(const RDDrawingObject& drawing);
// Call this after a change of the object's border or size.
void announceNewRect(RDReportObject& object, const RECT& oldBorderRect, bool wasFormatDependent);
void announceNewFormat(RDReportObject& object);

// --- Let `Option` read and change the border and the format of an object.

struct ObjectBorder {
    using Owner = RDReportObject;
    void admit(Owner& object) const {
        if (admitsFirst) requireEditable(sectionOf(object));
    }
    const RDAdornmentType& read(Owner& object) const { return object.getBorderFormat(); }
    void change(Owner& object, const std::function<void(RDAdornmentType&)>& apply) const;

    // If true, `admit` refuses calls during a job even if they don't change the value.
    bool admitsFirst = false;
};

struct ObjectFormat {
    using Owner = RDReportObject;
    void admit(Owner&) const {}
    const RDReportObjectFormat& read(Owner& object) const { return object.getObjectFormat(); }
    void change(Owner& object, const std::function<void(RDReportObjectFormat&)>& apply) const;
};

struct ReportObjectMembers {
    using Id = ConditionId;
    using Border = RDAdornmentOptions;
    using Format = RDReportObjectFormatInstance;
    static constexpr Outcome invalidAlignment = Outcome::message(30482);

    static CString Name(RDReportObject& object) { return object.getName(); }
    static void Name(RDReportObject& object, TextView name);
    static host::QVObjectKind Kind(RDReportObject& object);
    static RDSection* Parent(RDReportObject& object) { return object.getSection(); }

    // The position is that of the border, the size that of the object inside it.
    static LONG Left(RDReportObject& object) { return object.getBorderRect().left; }
    static void Left(RDReportObject& object, LONG left);
    static LONG Top(RDReportObject& object) { return object.getBorderRect().top; }
    static void Top(RDReportObject& object, LONG top);
    static LONG Width(RDReportObject& object);
    static void Width(RDReportObject& object, LONG width);
    static LONG Height(RDReportObject& object);
    static void Height(RDReportObject& object, LONG height);

    static constexpr Option LeftLineStyle{
        ObjectBorder{}, Plain{&Border::leftLineStyle, refusal::invalidLineStyle}, Id::leftLineStyle};
    static constexpr Option RightLineStyle{
        ObjectBorder{}, Plain{&Border::rightLineStyle, refusal::invalidLineStyle}, Id::rightLineStyle};
    static constexpr Option TopLineStyle{
        ObjectBorder{}, Plain{&Border::topLineStyle, refusal::invalidLineStyle}, Id::topLineStyle};
    static constexpr Option BottomLineStyle{
        ObjectBorder{}, Plain{&Border::bottomLineStyle, refusal::invalidLineStyle}, Id::bottomLineStyle};
    static constexpr Option EnableTightHorizontal{ObjectBorder{}, Plain{&Border::tightHorizontal},
                                                  Id::tightHorizontal};
    static constexpr Option HasDropShadow{ObjectBorder{}, Plain{&Border::dropShadow}, Id::dropShadow};
    static constexpr Option BackColor{ObjectBorder{}, Colour{&Border::backColor}, Id::backgroundColour};
    static constexpr Option BorderColor{ObjectBorder{true}, Colour{&Border::borderColor}, Id::borderColour};

    static constexpr Option Suppress{ObjectFormat{}, Negated{&Format::visible}, Id::objectVisibility};
    static constexpr Option CloseAtPageBreak{ObjectFormat{}, Negated{&Format::openAtPageBreak},
                                             Id::splitAdornment};
    static constexpr Option KeepTogether{ObjectFormat{}, Plain{&Format::keepTogether},
                                         Id::keepObjectTogether};
    static constexpr Option CanGrow{ObjectFormat{}, Plain{&Format::canGrow}, Id::expand};
    static CString CssClass(RDReportObject& object) { return object.getObjectFormat().cssClass; }
    static void CssClass(RDReportObject& object, TextView name);
    static host::QVRotationAngle TextRotationAngle(RDReportObject& object);
    static void TextRotationAngle(RDReportObject& object, host::QVRotationAngle angle);

    static constexpr ObjectConditions ConditionFormula{isObjectCondition};
};

class RDReportObjectProxy
    : public Automates<CZProxy, IReportObjectFace<RDReportObjectProxy, ReportObjectMembers>> {
public:
    explicit RDReportObjectProxy(RDReportObject& object) : Automates(object) {}
    RDReportObject* subject() const noexcept { return static_cast<RDReportObject*>(getModelObject()); }
};

extern template class IReportObjectFace<RDReportObjectProxy, ReportObjectMembers>;

}  // namespace varnock
