// Everything kept for one locale, built when it is first asked for. Records are never freed, so that what
// they answer may be held without counting.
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
        // Each comparison of texts comes here, and `call_once` is slow also when there is nothing to do.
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
    // The items with the user's own changes.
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
// Null for an id that names no locale.
const LocaleRecord* findLocaleRecord(LCID id);

}  // namespace varnock
