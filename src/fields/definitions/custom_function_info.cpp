/*
 * Cuts the address out of a repository reference by finding its markers in order, and returns an
 * empty string if one is missing.
 */
#include "fields/definitions/custom_function_info.h"

namespace varnock {

CString RDCustomFunctionInfo::getRepositoryUri() const {
    // References to a repository have the form SCHEMA="scheme://address/{item}...".
    constexpr TextView schema = u"SCHEMA=\"";
    constexpr TextView afterScheme = u"://";
    const TextView reference = repositoryReference;
    const std::size_t marker = reference.find(schema);
    if (marker == TextView::npos) return {};
    const std::size_t scheme = marker + schema.size();
    std::size_t start = reference.find(afterScheme, scheme);
    // A quote before the "://" means that the SCHEMA value has already ended, so the match belongs
    // to a later part of the reference.
    if (start == TextView::npos || reference.substr(scheme, start - scheme).find(u'"') != TextView::npos)
        return {};
    start += afterScheme.size();
    const std::size_t end = reference.find(u"/{", start);
    return end == TextView::npos ? CString() : CString(reference.substr(start, end - start));
}

}  // namespace varnock
