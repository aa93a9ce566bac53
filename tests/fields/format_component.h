// Stand-ins for the objects of the outside component with which the library exchanges formats. They keep the
// values that they get, and record the order of the calls.
#pragma once

#include <any>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "fields/formats/format_component_interfaces.h"
#include "platform/com/automates.h"
#include "platform/com/class_registry.h"
#include "support/text.h"

namespace varnock {

template <class Interface>
class OutsideObject : public Automates<CCmdTarget, Interface> {
public:
    HRESULT Reserved1() override { return E_NOTIMPL; }
    HRESULT Reserved2() override { return E_NOTIMPL; }
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }

    // The calls so far: "Name=value " for each property that was written, "Name " for each that was read.
    std::string calls;
    std::map<std::string, std::any> values;
    std::set<std::string> refused;  // properties that fail

protected:
    template <class T>
    HRESULT give(const std::string& name, T* out) {
        calls += name + ' ';
        if (refused.contains(name)) return E_ACCESSDENIED;
        const std::any& value = values[name];
        if constexpr (std::is_same_v<T, BSTR>) {
            *out = Bstr(value.has_value() ? std::any_cast<CString>(value) : CString()).detach();
        } else if constexpr (std::is_pointer_v<T>) {
            using Object = CountedPtr<std::remove_pointer_t<T>>;
            *out = value.has_value() ? std::any_cast<Object>(value).detach() : nullptr;
        } else {
            *out = value.has_value() ? std::any_cast<T>(value) : T{};
        }
        return S_OK;
    }
    template <class T>
    HRESULT take(const std::string& name, T value) {
        std::ostringstream text;
        if constexpr (std::is_same_v<T, BSTR>) {
            values[name] = CString(bstrView(value));
            text << narrow(bstrView(value));
        } else if constexpr (std::is_pointer_v<T>) {
            values[name] = CountedPtr<std::remove_pointer_t<T>>(value);
            text << "object";
        } else if constexpr (std::is_same_v<T, CY>) {
            values[name] = value;
            text << value.int64;
        } else {
            values[name] = value;
            text << value;
        }
        calls += name + '=' + text.str() + ' ';
        return refused.contains(name) ? E_ACCESSDENIED : S_OK;
    }
};

// Defines the getter and the setter of a property, which record their calls.
#define PROPERTY(Type, Name)                  \
    HRESULT get_##Name(Type* out) override {  \
        return this->give(#Name, out);        \
    }                                         \
    HRESULT put_##Name(Type value) override { \
        return this->take(#Name, value);      \
    }

class OutsideCommon final : public OutsideObject<IOutsideCommonFormat> {
    PROPERTY(VARIANT_BOOL, SuppressIfDuplicated)
    PROPERTY(VARIANT_BOOL, UseSystemDefaults)
};

class OutsideBoolean final : public OutsideObject<IOutsideBooleanFormat> {
    PROPERTY(LONG, OutputType)
};

class OutsideNumber final : public OutsideObject<IOutsideNumberFormat> {
    PROPERTY(LONG, DecimalPlaces)
    PROPERTY(LONG, RoundingType)
    PROPERTY(VARIANT_BOOL, UseLeadingZero)
    PROPERTY(LONG, NegativeType)
    PROPERTY(LONG, CurrencySymbolType)
    PROPERTY(VARIANT_BOOL, SuppressIfZero)
    PROPERTY(VARIANT_BOOL, ThousandsSeparators)
    PROPERTY(BSTR, ThousandSymbol)
    PROPERTY(BSTR, DecimalSymbol)
    PROPERTY(BSTR, CurrencySymbol)
    PROPERTY(VARIANT_BOOL, OneSymbolPerPage)
    PROPERTY(LONG, CurrencyPosition)
    PROPERTY(VARIANT_BOOL, DisplayReverseSign)
    PROPERTY(BSTR, ZeroValueString)
};

class OutsideDate final : public OutsideObject<IOutsideDateFormat> {
    PROPERTY(LONG, YearType)
    PROPERTY(LONG, MonthType)
    PROPERTY(LONG, DayType)
    PROPERTY(LONG, WindowsDefaultType)
    PROPERTY(LONG, DateOrder)
    PROPERTY(LONG, DayOfWeekType)
    PROPERTY(BSTR, DayOfWeekSeparator)
    PROPERTY(LONG, DayOfWeekPosition)
    PROPERTY(BSTR, FirstSeparator)
    PROPERTY(BSTR, SecondSeparator)
    PROPERTY(LONG, EraType)
    PROPERTY(LONG, CalendarType)
};

class OutsideTime final : public OutsideObject<IOutsideTimeFormat> {
    PROPERTY(LONG, TimeBase)
    PROPERTY(LONG, AmPmType)
    PROPERTY(LONG, HourType)
    PROPERTY(LONG, MinuteType)
    PROPERTY(LONG, SecondType)
    PROPERTY(BSTR, PmString)
    PROPERTY(BSTR, AmString)
    PROPERTY(BSTR, MinuteSecondSeparator)
    PROPERTY(BSTR, HourMinuteSeparator)
};

class OutsideDateTime final : public OutsideObject<IOutsideDateTimeFormat> {
    PROPERTY(LONG, Order)
    PROPERTY(BSTR, Separator)
};

class OutsideParagraph final : public OutsideObject<IOutsideParagraphFormat> {
    PROPERTY(LONG, FirstLineIndent)
    PROPERTY(LONG, LeftIndent)
    PROPERTY(LONG, RightIndent)
    PROPERTY(LONG, Reserved5)
    PROPERTY(double, LineSpacing)
};

class OutsideString final : public OutsideObject<IOutsideStringFormat> {
    PROPERTY(IOutsideParagraphFormat*, Paragraph)
    PROPERTY(LONG, CharacterSpacing)
    PROPERTY(LONG, MaximumLines)
};

class OutsideField final : public OutsideObject<IOutsideFieldFormat> {
    PROPERTY(IOutsideCommonFormat*, Common)
    PROPERTY(IOutsideBooleanFormat*, Boolean)
    PROPERTY(IOutsideNumberFormat*, Number)
    PROPERTY(IOutsideDateFormat*, Date)
    PROPERTY(IOutsideTimeFormat*, Time)
    PROPERTY(IOutsideDateTimeFormat*, DateTime)
    PROPERTY(IOutsideStringFormat*, String)
};

class OutsideFontObject final : public OutsideObject<IOutsideFont> {
    PROPERTY(BSTR, Name)
    PROPERTY(CY, Size)
    PROPERTY(VARIANT_BOOL, Bold)
    PROPERTY(VARIANT_BOOL, Italic)
    PROPERTY(VARIANT_BOOL, Underline)
    PROPERTY(VARIANT_BOOL, StrikeOut)
    PROPERTY(LONG, Weight)
    PROPERTY(LONG, CharacterSet)
};

class OutsideText final : public OutsideObject<IOutsideFontColour> {
    PROPERTY(IOutsideFont*, Font)
    PROPERTY(COLORREF, Colour)
};

class OutsideFormulaObject final : public OutsideObject<IOutsideFormula> {
    PROPERTY(LONG, Syntax)
    PROPERTY(BSTR, Text)
};

#define RESERVED(Number)                  \
    HRESULT Reserved##Number() override { \
        return E_NOTIMPL;                 \
    }

class OutsideFormulaList final : public OutsideObject<IOutsideFormulas> {
    RESERVED(5)
    RESERVED(6)
    RESERVED(7)
    RESERVED(8)
    RESERVED(9)
    RESERVED(10)
    RESERVED(11)
    RESERVED(12)
    RESERVED(13)
    RESERVED(14)
    RESERVED(15)
    RESERVED(16)
    RESERVED(17)
    RESERVED(18)
    RESERVED(19)
    HRESULT get_Formula(LONG index, IOutsideFormula** out) override {
        return give(std::to_string(index), out);
    }
    HRESULT put_Formula(LONG index, IOutsideFormula* value) override {
        return take(std::to_string(index), value);
    }
};

class OutsideReportObject final : public OutsideObject<IOutsideObjectFormat> {
    PROPERTY(VARIANT_BOOL, Suppress)
    PROPERTY(VARIANT_BOOL, KeepTogether)
    PROPERTY(VARIANT_BOOL, CloseAtPageBreak)
    PROPERTY(LONG, HorAlignment)
    PROPERTY(VARIANT_BOOL, CanGrow)
    PROPERTY(BSTR, SecondText)
    PROPERTY(BSTR, CssClass)
    PROPERTY(LONG, HyperlinkSetting)
    PROPERTY(BSTR, HyperlinkText)
    PROPERTY(LONG, Rotation)
    PROPERTY(IOutsideFormulas*, ConditionFormulas)
};

class OutsideBorderObject final : public OutsideObject<IOutsideBorder> {
    PROPERTY(LONG, LeftLineStyle)
    PROPERTY(LONG, RightLineStyle)
    PROPERTY(LONG, TopLineStyle)
    PROPERTY(LONG, BottomLineStyle)
    PROPERTY(VARIANT_BOOL, DropShadow)
    PROPERTY(COLORREF, BackColour)
    PROPERTY(COLORREF, BorderColour)
    PROPERTY(VARIANT_BOOL, TightHorizontal)
    PROPERTY(IOutsideFormulas*, ConditionFormulas)
};

class OutsidePlacedObject : public OutsideObject<IOutsideReportObject> {
    PROPERTY(LONG, Left)
    PROPERTY(LONG, Top)
    PROPERTY(LONG, Width)
    PROPERTY(LONG, Height)
    PROPERTY(IOutsideBorder*, Border)
    PROPERTY(IOutsideObjectFormat*, Format)
};

#undef RESERVED

// Registers the stand-ins, so that the library creates them as the component's objects.
class FormatComponent {
public:
    FormatComponent() {
        add<OutsideCommon>(describeOutsideCommonFormat);
        add<OutsideBoolean>(describeOutsideBooleanFormat);
        add<OutsideNumber>(describeOutsideNumberFormat);
        add<OutsideDate>(describeOutsideDateFormat);
        add<OutsideTime>(describeOutsideTimeFormat);
        add<OutsideDateTime>(describeOutsideDateTimeFormat);
        add<OutsideParagraph>(describeOutsideParagraphFormat);
        add<OutsideString>(describeOutsideStringFormat);
        add<OutsideFontObject>(describeOutsideFont);
        add<OutsideFormulaObject>(describeOutsideFormula);
        add<OutsideFormulaList>(describeOutsideFormulas);
        add<OutsideReportObject>(describeOutsideObjectFormat);
        add<OutsideBorderObject>(describeOutsideBorder);
    }

private:
    template <class Object>
    void add(const CoclassDescription& description) {
        registrations_.push_back(registerClass(description.id, {}, [](const IID& id, void** out) {
            return CountedPtr<CCmdTarget>(new Object)->externalQueryInterface(id, out);
        }));
    }
    std::vector<ClassRegistration> registrations_;
};

}  // namespace varnock
