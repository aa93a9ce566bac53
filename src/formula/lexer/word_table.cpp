/*
 * Finds words regardless of letter case by folding both the stored and the searched words before
 * hashing.
 */
#include "formula/lexer/word_table.h"

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

std::u16string foldedName(TextView name) {
    std::u16string folded(name);
    std::ranges::transform(folded, folded.begin(), toLowerChar);
    return folded;
}

WordTable::WordTable(std::span<const WordEntry> entries) {
    for (const WordEntry& entry : entries) {
        // If two words fold alike, `emplace` keeps the id of the first.
        ids_.emplace(foldedName(entry.word), entry.id);
        longest_ = std::max(longest_, entry.word.size());
    }
}

bool WordTable::find(TextView word, LONG& id) const {
    // Folding keeps the length, so a longer word can't match and needn't be folded.
    if (word.size() > longest_) return false;
    const auto found = ids_.find(foldedName(word));
    if (found == ids_.end()) return false;
    id = found->second;
    return true;
}

}  // namespace varnock
