// The features of a layer, and the names by which they are found.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <unordered_map>

#include "platform/text/string.h"
#include "shapes.h"

namespace varnock::map {

// Case and outer blanks don't count.
CString comparableName(CString name);

// One of the host's names, ready to be looked for in many columns.
struct SoughtName {
    explicit SoughtName(const CString& name);

    CString text;
    // "1001" for a group that the report calls "1,001.00"; empty unless it is a whole number.
    CString digits;
};

// The features' texts of one property, any of which may serve as their names.
class KeyColumn {
public:
    void add(std::size_t feature, const CString& text);
    // None when no feature has the name. The number 6 also finds the code "06".
    const std::vector<std::size_t>* find(const SoughtName& name) const;
    CString textOf(std::size_t feature) const;
    std::size_t nameCount() const { return featuresByName_.size(); }

private:
    std::unordered_map<std::size_t, CString> texts_;
    std::unordered_map<CString, std::vector<std::size_t>> featuresByName_;
    // The names that are numbers with zeros in front, by their digits without those.
    std::unordered_map<CString, CString> paddedNames_;
};

// In degrees of longitude and latitude.
struct LayerContent {
    std::vector<std::shared_ptr<const Shape>> shapes;
    std::map<std::string, KeyColumn> keys;
    Box bounds;
    bool hasAreas = false;

    // Answers the feature's index.
    std::size_t add(std::shared_ptr<const Shape> shape);
};

}  // namespace varnock::map
