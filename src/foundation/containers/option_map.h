// Option words by number, as export requests carry them.
#pragma once

#include <vector>

#include "platform/objects/object.h"

namespace varnock {

// Keys count by their low 16 bits.
class CZMapDWordToDWord : public CObject {
    VARNOCK_RUNTIME_CLASS(CZMapDWordToDWord)

    // Image options are on from the start.
    CZMapDWordToDWord() { setAt(1, 0x0101); }

    void setAt(DWORD key, DWORD value);
    // A missing key gives false and a value of 0.
    bool lookup(DWORD key, DWORD& value) const;
    void removeAll() noexcept { options_.clear(); }
    LONG size() const noexcept { return static_cast<LONG>(options_.size()); }
    // Stores every option of the other map; those that only this one has stay.
    void setAll(const CZMapDWordToDWord& other);

    void Serialize(CArchive& archive) override;

private:
    struct Option {
        WORD key;
        DWORD value;
    };
    // A request has a handful of options, so a search from end to end is the fastest.
    std::vector<Option> options_;
};

}  // namespace varnock
