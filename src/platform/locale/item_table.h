// The texts of all items of one locale.
#pragma once

#include <array>
#include <vector>

#include "platform/locale/locale_items.h"
#include "platform/locale/locale_parts.h"

namespace varnock {

class ItemTable {
public:
    explicit ItemTable(const LocaleParts& parts);
    ItemTable(const ItemTable& items, const std::vector<std::pair<DWORD, CString>>& changes);

    const CString& text(DWORD item) const noexcept;
    // Ignores unknown items.
    void set(DWORD item, TextView text);

private:
    static constexpr std::size_t lowItems = 0x50, highItems = 0x29;

    static std::size_t place(DWORD item) noexcept;
    void readNumbers(const icu::Locale& locale);
    void readMoney(const icu::Locale& locale);
    void readNames(const icu::Locale& locale);
    void readPictures(const icu::Locale& locale);
    void readCalendar(const icu::Locale& locale);

    // The last text is always empty, and is returned for unknown items.
    std::array<CString, lowItems + highItems + 1> texts_;
};

}  // namespace varnock
