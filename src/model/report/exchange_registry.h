// The objects of a report that an outside component can describe, and the component's descriptions of them.
#pragma once

#include <unordered_map>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class RDReportObject;

class ExchangeRegistry {
public:
    // Returns the objects with an `exchangeKey`, which are listed from loading until they are deleted.
    const std::vector<RDReportObject*>& objects() const noexcept { return objects_; }
    void add(RDReportObject& object) { objects_.push_back(&object); }
    void remove(RDReportObject& object) { std::erase(objects_, &object); }

    // Returns the component's text for the key, or an empty text. The texts aren't saved.
    CString findText(const CString& key) const {
        const auto found = texts_.find(key);
        return found == texts_.end() ? CString() : found->second;
    }
    void setText(const CString& key, const CString& text) { texts_.insert_or_assign(key, text); }

private:
    std::vector<RDReportObject*> objects_;
    std::unordered_map<CString, CString> texts_;
};

}  // namespace varnock
