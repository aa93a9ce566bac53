/*
 * Translates between the names of functions and their numbers, from a table that functions.inc
 * fills. Both word tables are built from it on first use and then kept.
 */
#include "formula/builtin_functions/function_names.h"

#include <algorithm>

#include "formula/builtin_functions/function_table.h"

namespace varnock {

namespace {

constexpr WordEntry table[] = {
#define FUNCTION(number, name, ...) {u"" #name, number},
#define ALIAS(name, other) {u"" #other, functionIds::name},
#define CONSTANT(number, name, ...) {u"" #name, number},
#include "formula/builtin_functions/functions.inc"
};

}  // namespace

const WordTable& functionNames() {
    static const WordTable names(table);
    return names;
}

TextView functionName(LONG id) {
    // An alias has the same number as its function, so the search returns whichever name stands
    // first.
    const auto found = std::ranges::find(table, id, &WordEntry::id);
    return found == std::end(table) ? TextView() : found->word;
}

const WordTable& shortConstantNames() {
    static const WordTable names = [] {
        std::vector<WordEntry> entries;
        for (const WordEntry& entry : table) {
            // Drops the two letters of the prefix.
            if (functionInfo(entry.id).hasShortName) entries.push_back({entry.word.substr(2), entry.id});
        }
        return WordTable(entries);
    }();
    return names;
}

}  // namespace varnock
