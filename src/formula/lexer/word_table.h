// A table of words with a number for each. Letter case doesn't matter.
#pragma once

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

struct WordEntry {
    TextView word;
    LONG id;
};

// Returns a name in lower case, the form in which names are compared.
std::u16string foldedName(TextView name);

class WordTable {
public:
    explicit WordTable(std::span<const WordEntry> entries);

    bool find(TextView word, LONG& id) const;

private:
    std::unordered_map<std::u16string, LONG> ids_;
    std::size_t longest_ = 0;
};

}  // namespace varnock
