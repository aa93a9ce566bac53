#include "fields/definitions/sql_column_scan.h"

#include <unordered_map>

#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr TextView nameDelimiters = u"`[]\"";

// Whether the character can be part of a name without delimiters, including the point after the table's name.
// All other characters end a name, because each server has its own operators.
bool isInName(char16_t c) {
    return c >= 0x80 || isAsciiLetter(c) || isAsciiDigit(c) || TextView(u"_$#@.").find(c) != TextView::npos;
}

// Splits the expression into words, without literals and the delimiters of names. Returns false if a literal
// or a delimited name isn't closed.
bool splitWords(TextView expression, std::vector<CString>& words) {
    CString word;
    const auto endWord = [&] {
        if (!word.empty()) words.push_back(std::exchange(word, CString()));
    };
    for (std::size_t i = 0; i < expression.size(); ++i) {
        const char16_t c = expression[i];
        if (c == u'\'') {
            // Takes a doubled apostrophe as the end of one literal and the start of the next, which has the
            // same effect.
            i = expression.find(u'\'', i + 1);
            if (i == TextView::npos) return false;
            endWord();
        } else if (nameDelimiters.find(c) != TextView::npos) {
            const std::size_t end = expression.find_first_of(nameDelimiters, i + 1);
            if (end == TextView::npos) return false;
            word += expression.substr(i + 1, end - i - 1);
            i = end;
        } else if (isInName(c)) {
            word += c;
        } else {
            endWord();
        }
    }
    endWord();
    return true;
}

CString lowerCase(TextView text) {
    CString lower = text;
    lower.makeLower();
    return lower;
}

}  // namespace

std::vector<CString> findReferencedColumns(TextView expression,
                                           const std::vector<CatalogueColumn>& catalogue) {
    std::vector<CString> words;
    if (!splitWords(expression, words)) return {};

    // Maps each column's name to the first table with such a column. Keys are in lower case.
    std::unordered_map<CString, const CString*> tableOfColumn;
    std::unordered_map<CString, const CString*> tables;
    for (const CatalogueColumn& entry : catalogue) {
        tableOfColumn.emplace(lowerCase(entry.column), &entry.table);
        tables.emplace(lowerCase(entry.table), &entry.table);
    }
    std::vector<CString> references;
    for (const CString& word : words) {
        const LONG point = word.find(u'.');
        const CString column = point < 0 ? word : word.mid(point + 1);
        const auto known = tableOfColumn.find(lowerCase(column));
        if (known == tableOfColumn.end()) continue;
        const CString* table = known->second;
        if (point >= 0) {
            const auto named = tables.find(lowerCase(word.left(point)));
            if (named == tables.end()) continue;
            table = named->second;
        }
        references.push_back(*table + u"." + column);
    }
    return references;
}

}  // namespace varnock
