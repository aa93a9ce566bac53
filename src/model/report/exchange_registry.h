// The objects of a report that have a key for an outside component, and what it wrote about them.
#pragma once

#include <unordered_map>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class RDReportObject;

class ExchangeRegistry {
public:
    // From their loading to their end.
    const std::vector<RDReportObject*>& objects() const noexcept { return objects_; }
    void add(RDReportObject& object) { objects_.push_back(&object); }
    void remove(RDReportObject& object) { std::erase(objects_, &object); }

    // The texts don't go into the file. Empty for an unknown key.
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
