// The data of one locale, each part built on first use. Records are never deleted, so references to their
// data stay valid.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/locale/locale_parts.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

template <class T>
class BuiltOnce {
public:
    template <class... Arguments>
    const T& get(const Arguments&... arguments) const {
        // Avoids `call_once`, which is slow even after the first call, because each comparison of texts gets
        // here.
        if (const T* known = known_.load(std::memory_order_acquire)) return *known;
        std::call_once(built_, [&] {
            value_ = std::make_unique<const T>(arguments...);
            known_.store(value_.get(), std::memory_order_release);
        });
        return *value_;
    }

private:
    mutable std::once_flag built_;
    mutable std::unique_ptr<const T> value_;
    mutable std::atomic<const T*> known_ = nullptr;
};

class Collation;
class DateTexts;
class ItemTable;
class NumberTexts;
using ItemChanges = std::vector<std::pair<DWORD, CString>>;

class LocaleRecord {
public:
    explicit LocaleRecord(LocaleParts parts, ItemChanges changes = {});
    ~LocaleRecord();

    const LocaleParts& parts() const noexcept { return parts_; }
    const Collation& collation() const;
    const NumberTexts& numberTexts() const;
    const ItemTable& items() const;
    const DateTexts& dateTexts() const;
    // Returns the items with the user's changes.
    const ItemTable& changedItems() const;
    const ItemChanges& changes() const noexcept { return changes_; }

private:
    LocaleParts parts_;
    ItemChanges changes_;
    BuiltOnce<Collation> collation_;
    BuiltOnce<NumberTexts> numberTexts_;
    BuiltOnce<ItemTable> items_;
    BuiltOnce<ItemTable> changedItems_;
    BuiltOnce<DateTexts> dateTexts_;
};

const LocaleRecord& userLocaleRecord() noexcept;
const LocaleRecord& systemLocaleRecord() noexcept;
// Returns null if `id` isn't the id of a locale.
const LocaleRecord* findLocaleRecord(LCID id);

}  // namespace varnock
