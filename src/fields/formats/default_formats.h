// The default formats of values, which come from the user's regional settings and the application's settings.
#pragma once

#include "fields/formats/field_format.h"

namespace varnock {

// Where a value is shown. Fixed currency symbols are aligned at the edge of a column, which group names don't
// have, so their symbols float.
enum class SymbolPlace { column, groupName };
void floatCurrencySymbols(RDFieldFormat& format);

class RDDefaultFieldFormats {
public:
    RDDefaultFieldFormats();

    // Returns null for types without a display text.
    const RDFieldFormat* getFormat(ValueType type) const noexcept;
    const RDFieldFormat* getFormatForValueType(ValueType type) const noexcept { return getFormat(type); }
    // Return the formats of the user's regional settings alone. `systemFormat` has short dates.
    const RDFieldFormat& systemFormat() const noexcept { return system_; }
    const RDFieldFormat& systemLongDateFormat() const noexcept { return systemLongDate_; }

    // Returns the user's currency symbol, including the blank between symbol and number if the user wants
    // one. The blank is at the symbol's end if `format` shows the symbol before the number, otherwise at its
    // beginning.
    const CString& currencySymbolFor(const RDNumericFieldFormatInstance& format) const noexcept {
        return format.isCurrencyLeading() ? leadingSymbol_ : trailingSymbol_;
    }

    // Copies the options that values of the type use.
    static void copyTypeOptions(const RDFieldFormatInstance& source, RDFieldFormat& target, ValueType type);
    // Copies the type's default options and those that apply to all types.
    void applyDefaults(RDFieldFormat& target, ValueType type) const;
    void applySystemDefaults(RDFieldFormat& target, ValueType type,
                             SymbolPlace place = SymbolPlace::column) const;
    // If the format follows the user's settings, updates its options to what they would be after saving and
    // reopening the report. Doesn't change a currency symbol that a host has set for plain numbers, because
    // the report's file keeps it (see `SavedFormat`).
    void settle(RDFieldFormat& format, ValueType type, SymbolPlace place = SymbolPlace::column) const;
    bool hasOwnSymbol(const RDFieldFormat& format, ValueType type, SymbolPlace place) const;
    // Converts the format of a field whose values have changed their type. If the types have nothing in
    // common, returns notSupported and changes nothing.
    ErrorNumber convertFormatForValueType(RDFieldFormat& target, ValueType oldType, ValueType newType) const;
    // Converts the format like `convertFormatForValueType`. If the types have nothing in common, sets the new
    // type's defaults and returns false, unless the format still has options for the new type.
    bool adaptToType(RDFieldFormat& format, ValueType oldType, ValueType newType) const;

    LONG measurementSystem() const noexcept { return measurementSystem_; }  // 2 inches, 3 metric
    const CString& thousandSymbol() const noexcept { return thousandSymbol_; }
    const CString& decimalSymbol() const noexcept { return decimalSymbol_; }
    const CString& listSeparator() const noexcept { return listSeparator_; }
    LCID locale() const noexcept { return locale_; }

private:
    void readLocale();
    void readProfile();
    bool isAsConverted(const RDFieldFormat& format, ValueType former, ValueType type) const;

    RDFieldFormat number_;
    RDFieldFormat integer_;
    RDFieldFormat currency_;
    RDFieldFormat boolean_;
    RDFieldFormat dateTime_;
    RDFieldFormat date_;
    RDFieldFormat time_;
    RDFieldFormat text_;
    RDFieldFormat system_;
    RDFieldFormat systemLongDate_;
    CString leadingSymbol_;
    CString trailingSymbol_;
    LONG measurementSystem_ = 2;
    CString thousandSymbol_;
    CString decimalSymbol_;
    CString listSeparator_;
    LCID locale_ = 0x0400;
};

// A scope in which a format with its own currency symbol is saved as if it didn't follow the user's settings.
// Otherwise, opening the report would replace the symbol with the user's.
class SavedFormat {
public:
    SavedFormat(const RDFieldFormat& format, ValueType type, SymbolPlace place = SymbolPlace::column);
    ~SavedFormat();
    SavedFormat(const SavedFormat&) = delete;
    SavedFormat& operator=(const SavedFormat&) = delete;

private:
    RDFieldFormat* changed_;
};

// Returns the formats for the whole process. The first call creates them.
const RDDefaultFieldFormats& getDefaultFieldFormats();
// Deletes the formats, so that the next call reads the user's settings again. Nobody may still use the old
// formats.
void releaseDefaultFieldFormats();

}  // namespace varnock
