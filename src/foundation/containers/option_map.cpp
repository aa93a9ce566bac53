/*
 * Keeps options in the order they were added and writes them in the row order of a hash table.
 * Changing, merging and loading all go through `setAt`, which cuts keys to 16 bits and keeps each
 * key once.
 */
#include "foundation/containers/option_map.h"

#include <algorithm>

#include "platform/objects/archive.h"

namespace varnock {

namespace {

// Files store the options in the order of a hash table with this many buckets, and within a bucket from the
// last added option to the first.
constexpr int storedRows = 17;

// Key 257 gives 257 / 16 = 16, so row 16. Key 272 gives 17, which wraps to row 0, where keys 0 to
// 15 are.
int storedRow(WORD key) {
    return key / 16 % storedRows;
}

}  // namespace

VARNOCK_CLASS_RECORD(CZMapDWordToDWord, CObject)

void CZMapDWordToDWord::setAt(DWORD key, DWORD value) {
    const auto stored = static_cast<WORD>(key);
    const auto found = std::ranges::find(options_, stored, &Option::key);
    if (found == options_.end()) {
        options_.push_back({stored, value});
    } else {
        found->value = value;
    }
}

bool CZMapDWordToDWord::lookup(DWORD key, DWORD& value) const {
    const auto found = std::ranges::find(options_, static_cast<WORD>(key), &Option::key);
    value = found == options_.end() ? 0 : found->value;
    return found != options_.end();
}

void CZMapDWordToDWord::setAll(const CZMapDWordToDWord& other) {
    for (const Option& option : other.options_) setAt(option.key, option.value);
}

void CZMapDWordToDWord::Serialize(CArchive& archive) {
    if (archive.isLoading()) {
        // Loading adds to what the map holds: options that the archive lacks, such as the
        // constructor's default, stay.
        for (DWORD count = archive.readCount(); count > 0; --count) {
            // Read in its own statement, because C++ leaves the evaluation order of two arguments
            // open.
            const auto key = archive.readValue<WORD>();
            setAt(key, archive.readValue<DWORD>());
        }
        return;
    }
    archive.writeCount(static_cast<DWORD>(options_.size()));
    for (int row = 0; row < storedRows; ++row) {
        for (auto option = options_.rbegin(); option != options_.rend(); ++option) {
            if (storedRow(option->key) != row) continue;
            archive.writeValue(option->key);
            archive.writeValue(option->value);
        }
    }
}

}  // namespace varnock
