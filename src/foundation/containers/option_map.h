// The options of an export request, stored by number.
#pragma once

#include <vector>

#include "platform/objects/object.h"

namespace varnock {

// Uses only the low 16 bits of a key.
class CZMapDWordToDWord : public CObject {
    VARNOCK_RUNTIME_CLASS(CZMapDWordToDWord)

    // By default, page data has bitmap images (`pageOption::image`).
    CZMapDWordToDWord() { setAt(1, 0x0101); }

    void setAt(DWORD key, DWORD value);
    // Returns false and sets `value` to 0 if the key is missing.
    bool lookup(DWORD key, DWORD& value) const;
    void removeAll() noexcept { options_.clear(); }
    LONG size() const noexcept { return static_cast<LONG>(options_.size()); }
    // Copies all options of the other map, and keeps those that only this map has.
    void setAll(const CZMapDWordToDWord& other);

    void Serialize(CArchive& archive) override;

private:
    struct Option {
        WORD key;
        DWORD value;
    };
    // Searched linearly, which is fastest for the few options of a request.
    std::vector<Option> options_;
};

}  // namespace varnock
