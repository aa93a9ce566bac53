// The features of a layer, and the names by which they are found.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <unordered_map>

#include "platform/text/string.h"
#include "shapes.h"

namespace varnock::map {

// Returns the name for comparisons, which ignore case and outer blanks.
CString comparableName(CString name);

// One of the host's names, prepared for searches in many columns.
struct SoughtName {
    explicit SoughtName(const CString& name);

    CString text;
    // "1001" for a group that the report calls "1,001.00". Empty unless the name is a whole number.
    CString digits;
};

// The texts that the features of a layer have for one property, such as their names or codes. A layer has one
// column for each property, because a report may identify its regions by any of them.
class KeyColumn {
public:
    void add(std::size_t feature, const CString& text);
    // Returns the features with the name, or none. The number 6 also finds the code "06".
    const std::vector<std::size_t>* find(const SoughtName& name) const;
    CString textOf(std::size_t feature) const;
    std::size_t nameCount() const { return featuresByName_.size(); }

private:
    std::unordered_map<std::size_t, CString> texts_;
    std::unordered_map<CString, std::vector<std::size_t>> featuresByName_;
    // Names that are numbers with leading zeros, by their digits without these.
    std::unordered_map<CString, CString> paddedNames_;
};

// The content of a layer, in degrees of longitude and latitude.
struct LayerContent {
    std::vector<std::shared_ptr<const Shape>> shapes;
    std::map<std::string, KeyColumn> keys;
    Box bounds;
    bool hasAreas = false;

    // Returns the index of the new feature.
    std::size_t add(std::shared_ptr<const Shape> shape);
};

}  // namespace varnock::map
