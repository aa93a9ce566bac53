#include "automation/formats/field_format_members.h"

#include "automation/frame/changes.h"
#include "fields/formats/default_formats.h"
#include "foundation/text/locale_text.h"
#include "model/areas/section.h"
#include "model/document/report_document.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

bool endsDefaults(Defaults defaults, ValueType type) {
    return defaults == Defaults::end || (defaults == Defaults::endForCurrency && type == ValueType::currency);
}

template <class Part>
bool isUsedBy(ValueType type) {
    if (std::is_same_v<Part, RDNumericFieldFormat>) return isNumericType(type);
    return type == ValueType::dateTime ||
           type == (std::is_same_v<Part, RDDateFieldFormat> ? ValueType::date : ValueType::time);
}

}  // namespace

template <class Part>
Part& FormatPart<Part>::of(RDFieldFormat& format, ValueType type) {
    RDNumericFieldFormat& numeric = type == ValueType::currency ? format.currency() : format.number();
    return std::get<Part&>(
        std::tie(format.common(), numeric, format.boolean(), format.date(), format.time(), format.string()));
}

template <class Part>
void FormatPart<Part>::change(Owner& owner, const std::function<void(Part&)>& apply) const {
    const ValueType type = owner.formattedType();
    owner.changeFormat([&](RDFieldFormat& format) {
        apply(of(format, type));
        if (endsDefaults(defaults, type)) applyEditedFieldFormat(format, type);
    });
}

template <class Part>
void FormatPart<Part>::confirm(Owner& owner) const {
    const ValueType type = owner.formattedType();
    if (!endsDefaults(whenConfirmed, type) || !isUsedBy<Part>(type) ||
        !owner.formatInEffect().common().useSystemDefaults)
        return;
    const RDSection& section = owner.owningSection();
    if (section.state() != RDSection::State::design || documentOf(section).isInOperation()) return;
    owner.changeFormat([&](RDFieldFormat& format) { applyEditedFieldFormat(format, type); });
}

template struct FormatPart<RDCommonFieldFormat>;
template struct FormatPart<RDNumericFieldFormat>;
template struct FormatPart<RDBooleanFieldFormat>;
template struct FormatPart<RDDateFieldFormat>;
template struct FormatPart<RDTimeFieldFormat>;
template struct FormatPart<RDStringFieldFormat>;

LONG storedLineSpacing(double spacing, host::QVLineSpacingType type) {
    requireMember(type);
    constexpr LONG single = RDStringFieldFormatInstance::singleLineSpacing;
    const LONG unit = type == host::qvMultipleSpacing ? single : 1;
    requireBetween(spacing, 0, maxLength / unit);
    const double stored = spacing * unit;
    // Stores a spacing of 0 lines as a single line.
    return type == host::qvMultipleSpacing && static_cast<LONG>(stored) == 0 ? single
                                                                             : static_cast<LONG>(stored);
}

double shownLineSpacing(LONG stored, LineSpacingType type) {
    const double unit =
        type == LineSpacingType::multiple ? RDStringFieldFormatInstance::singleLineSpacing : 1;
    return stored / unit;
}

namespace field_format {

void Members::UseSystemDefaults(FieldFormatOwner& owner, bool on) {
    requireDesign(owner.owningSection());
    const ValueType type = owner.formattedType();
    owner.changeFormat([&](RDFieldFormat& format) {
        format.common().useSystemDefaults = on;
        if (!on) return;
        const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
        const bool hadSymbol = format.currency().currencySymbolType != varnock::CurrencySymbolType::noSymbol;
        const varnock::DateWindowsDefaultType dateForm = format.date().windowsDefaultType;
        defaults.applySystemDefaults(format, type);
        if (type == ValueType::number && !hadSymbol)
            format.number().currencySymbolType = varnock::CurrencySymbolType::noSymbol;
        if (type == ValueType::date && dateForm != varnock::DateWindowsDefaultType::notUsed) {
            const bool isShort = dateForm == varnock::DateWindowsDefaultType::shortDate;
            defaults.copyTypeOptions(isShort ? defaults.systemFormat() : defaults.systemLongDateFormat(),
                                     format, type);
        }
    });
}

void Members::DateWindowsDefaultType(FieldFormatOwner& owner, host::QVDateWindowsDefaultType form) {
    requireDesign(owner.owningSection());
    requireMember(form);
    if (form == host::qvNotUsingWindowsDefaults)
        return Option{date, Plain{&Date::windowsDefaultType}, Id::dateWindowsDefaultType}(owner, form);
    const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
    const RDFieldFormat& system = defaults.systemFormat();
    const ValueType type = owner.formattedType();
    owner.changeFormat([&](RDFieldFormat& format) {
        format.date() =
            (form == host::qvUseWindowsLongDate ? defaults.systemLongDateFormat() : system).date();
        // The date now has the system's format, so the whole format can follow the system again, unless the
        // field also shows a time in another format.
        constexpr DWORD allOptions = 0xFFFFFFFF;
        const bool hasUsersTime = !format.time().isOptionValueDifferent(allOptions, system.time());
        if (type == ValueType::date || (type == ValueType::dateTime && hasUsersTime))
            format.common().useSystemDefaults = true;
    });
}

void Members::CurrencySymbol(FieldFormatOwner& owner, TextView given) {
    Option{symbol, Plain{&Number::currencySymbol}, Id::currencySymbol}(owner, given);
    // Stores even the symbol of the user's own settings, because the amount would otherwise appear in another
    // currency for other users.
    const CString& users = getDefaultFieldFormats().systemFormat().currency().currencySymbol;
    if (!given.empty() && trimmed(given) == trimmed(users)) numberSign.confirm(owner);
}

void Members::DateCalendarType(FieldFormatOwner& owner, host::QVDateCalendarType calendar) {
    constexpr Outcome calendarNotOffered = Outcome::message(31424);
    requireMember(calendar);
    require(isCalendarAvailable(static_cast<DWORD>(calendar)), calendarNotOffered);
    Option{date, Plain{&Date::calendarType}, Id::calendarType}(owner, calendar);
}

double Members::LineSpacing(FieldFormatOwner& owner) {
    return shownLineSpacing(text.read(owner).lineSpacing, LineSpacingType(owner));
}

void Members::SetLineSpacing(FieldFormatOwner& owner, double spacing, host::QVLineSpacingType type) {
    const LONG stored = storedLineSpacing(spacing, type);
    const auto storedType = static_cast<varnock::LineSpacingType>(type);
    if (text.read(owner).lineSpacing == stored && LineSpacingType(owner) == storedType) return;
    text.change(owner, [&](RDStringFieldFormat& part) {
        part.lineSpacing = stored;
        part.lineSpacingType = storedType;
    });
}

}  // namespace field_format

}  // namespace varnock
