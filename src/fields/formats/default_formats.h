// The formats that values have by themselves: the user's regional settings, changed by the settings of the
// application.
#pragma once

#include "fields/formats/field_format.h"

namespace varnock {

// Where a value stands: the names of groups form no column at whose edge a fixed symbol could stand.
enum class SymbolPlace { column, groupName };
void floatCurrencySymbols(RDFieldFormat& format);

class RDDefaultFieldFormats {
public:
    RDDefaultFieldFormats();

    // None for types without a display text.
    const RDFieldFormat* getFormat(ValueType type) const noexcept;
    const RDFieldFormat* getFormatForValueType(ValueType type) const noexcept { return getFormat(type); }
    // The user's regional settings alone: numbers, currency, short dates and times.
    const RDFieldFormat& systemFormat() const noexcept { return system_; }
    const RDFieldFormat& systemLongDateFormat() const noexcept { return systemLongDate_; }

    // The user's currency symbol for the side on which the format has it: with the blank, if the user wants
    // one, towards the number.
    const CString& currencySymbolFor(const RDNumericFieldFormatInstance& format) const noexcept {
        return format.isCurrencyLeading() ? leadingSymbol_ : trailingSymbol_;
    }

    // Takes the options that values of the type use.
    static void copyTypeOptions(const RDFieldFormatInstance& source, RDFieldFormat& target, ValueType type);
    // Takes the options of the type's default format, with those that are common to all values.
    void applyDefaults(RDFieldFormat& target, ValueType type) const;
    void applySystemDefaults(RDFieldFormat& target, ValueType type,
                             SymbolPlace place = SymbolPlace::column) const;
    // Gives a format that follows the user's settings the options that it would have once saved and opened
    // again. Only a currency symbol that a host has given a plain number stays: `SavedFormat` saves it.
    void settle(RDFieldFormat& format, ValueType type, SymbolPlace place = SymbolPlace::column) const;
    bool hasOwnSymbol(const RDFieldFormat& format, ValueType type, SymbolPlace place) const;
    // For a field whose values changed their type; notSupported, and no change, where the types have nothing
    // in common.
    ErrorNumber convertFormatForValueType(RDFieldFormat& target, ValueType oldType, ValueType newType) const;
    // As `convertFormatForValueType`, but takes the new type's defaults where the types have nothing in
    // common; false then.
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

// While this stands, a format with a currency symbol of its own is saved as if it didn't follow the user's
// settings: opening would replace that symbol by the user's.
class SavedFormat {
public:
    SavedFormat(const RDFieldFormat& format, ValueType type, SymbolPlace place = SymbolPlace::column);
    ~SavedFormat();
    SavedFormat(const SavedFormat&) = delete;
    SavedFormat& operator=(const SavedFormat&) = delete;

private:
    RDFieldFormat* changed_;
};

// Made on first use, for the whole process.
const RDDefaultFieldFormats& getDefaultFieldFormats();
// At shut-down, and when the user's settings changed: the next call reads them anew. Nobody may still use the
// old formats.
void releaseDefaultFieldFormats();

}  // namespace varnock
