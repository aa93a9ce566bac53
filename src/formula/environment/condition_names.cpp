#include "formula/environment/condition_names.h"

#include <iterator>
#include <span>

#include "fields/formats/condition_ids.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

constexpr TextView periods[] = {u"daily",     u"weekly",    u"biweekly",     u"semimonthly",
                                u"monthly",   u"quarterly", u"semiannually", u"annually",
                                u"by second", u"by minute", u"by hour",      u"by AMPM"};
constexpr std::span<const TextView> dateTimeWords(periods);
constexpr std::span<const TextView> dateWords = dateTimeWords.first(8);
constexpr std::span<const TextView> timeWords = dateTimeWords.subspan(8);
constexpr TextView booleanWords[] = {u"any change", u"change to Yes", u"change to No", u"every Yes",
                                     u"every No",   u"next is Yes",   u"next is No"};

bool parseWord(std::span<const TextView> words, const CString& text, LONG& condition) {
    condition = 0;
    if (text.empty()) return true;
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (compareStringsNoCase(text, words[i]) != 0) continue;
        condition = static_cast<LONG>(i);
        return true;
    }
    return false;
}

}  // namespace

TextView getFormulaKindName(FormulaKind kind) noexcept {
    switch (kind) {
        case FormulaKind::recordSelection:
            return u"Record_Selection";
        case FormulaKind::groupSelection:
            return u"Group_Selection";
        case FormulaKind::recordSearch:
            return u"Record_Search";
        case FormulaKind::groupSearch:
            return u"Group_Search";
        case FormulaKind::runningTotalCondition:
            return u"Running_Total_Condition_Formula";
        default:
            return {};
    }
}

TextView getConditionFormulaName(LONG id) noexcept {
    return describeCondition(static_cast<ConditionId>(id)).name;
}

TextView getGroupConditionWord(ValueType groupFieldType, LONG condition) noexcept {
    std::span<const TextView> words;
    if (groupFieldType == ValueType::date) words = dateWords;
    if (groupFieldType == ValueType::time) words = timeWords;
    if (groupFieldType == ValueType::dateTime) words = dateTimeWords;
    // Condition 0 of a boolean has no word, because it means any change of the value.
    if (groupFieldType == ValueType::boolean && condition != 0) words = booleanWords;
    return condition >= 0 && static_cast<std::size_t>(condition) < words.size()
               ? words[static_cast<std::size_t>(condition)]
               : TextView();
}

bool parseDateGroupCondition(const CString& text, LONG& condition) {
    return parseWord(dateWords, text, condition);
}

bool parseTimeGroupCondition(const CString& text, LONG& condition) {
    return parseWord(timeWords, text, condition);
}

bool parseDateTimeGroupCondition(const CString& text, LONG& condition) {
    return parseWord(dateTimeWords, text, condition);
}

bool parseBooleanGroupCondition(const CString& text, LONG& condition) {
    return parseWord(booleanWords, text, condition);
}

}  // namespace varnock
