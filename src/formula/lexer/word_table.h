// Words with a number each, found in any case.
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

// The word in the form by which names are compared: two names are the same when their folded forms are.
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
