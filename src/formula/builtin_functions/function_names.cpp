#include "formula/builtin_functions/function_names.h"

#include <algorithm>

namespace varnock {

namespace {

constexpr WordEntry table[] = {
#define FUNCTION(id, name) {u"" #name, id},
#include "formula/builtin_functions/function_names.inc"
#undef FUNCTION
};

// Constants whose short name would say too little, or is a word of the language.
constexpr TextView withoutShortName[] = {u"qvPi",
                                         u"qvUseSystem",
                                         u"qvSunday",
                                         u"qvMonday",
                                         u"qvTuesday",
                                         u"qvWednesday",
                                         u"qvThursday",
                                         u"qvFriday",
                                         u"qvSaturday",
                                         u"qvFirstJan1",
                                         u"qvRTFText",
                                         u"qvFirstFourDays",
                                         u"qvFirstFullWeek",
                                         u"qvHTMLText",
                                         u"qvRegular",
                                         u"qvBold",
                                         u"qvItalic",
                                         u"qvBoldItalic",
                                         u"qvUninterpretedText",
                                         u"qvDayOfWeekNotEnclosed",
                                         u"qvDayOfWeekInParentheses",
                                         u"qvDayOfWeekInFWParentheses",
                                         u"qvDayOfWeekInSquareBrackets",
                                         u"qvDayOfWeekInFWSquareBrackets"};

}  // namespace

const WordTable& functionNames() {
    static const WordTable names(table);
    return names;
}

TextView functionName(LONG id) {
    const auto found = std::ranges::find(table, id, &WordEntry::id);
    return found == std::end(table) ? TextView() : found->word;
}

const WordTable& shortConstantNames() {
    static const WordTable names = [] {
        std::vector<WordEntry> entries;
        for (const WordEntry& entry : table) {
            if (!entry.word.starts_with(u"qv") ||
                std::ranges::find(withoutShortName, entry.word) != std::end(withoutShortName))
                continue;
            entries.push_back({entry.word.substr(2), entry.id});
        }
        return WordTable(entries);
    }();
    return names;
}

}  // namespace varnock
