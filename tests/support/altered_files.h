// Changes bytes inside the compressed sections of report files. The sections are compressed again, so that
// their checksums stay correct and readers get to the changed bytes.
#pragma once

#include <zlib.h>

#include <algorithm>
#include <random>
#include <vector>

#include "support/compound_files.h"

namespace varnock {

struct PackedSection {
    std::size_t start, length;
    std::string content;
};

inline std::vector<PackedSection> packedSectionsOf(const std::string& stream) {
    std::vector<PackedSection> sections;
    std::string content(1 << 20, 0);
    for (std::size_t at = 0; (at = stream.find('\x78', at)) != stream.npos; ++at) {
        uLong size = content.size(), length = stream.size() - at;
        if (uncompress2(reinterpret_cast<Bytef*>(content.data()), &size,
                        reinterpret_cast<const Bytef*>(stream.data() + at), &length) == Z_OK) {
            sections.push_back({at, length, content.substr(0, size)});
        }
    }
    return sections;
}

// Calls `alterBytes` with the content of a random section as a std::string. One time in eight, passes the
// whole stream instead, without correcting checksums.
template <class AlterBytes>
void alterStream(std::string& stream, std::mt19937& random, AlterBytes&& alterBytes) {
    std::vector<PackedSection> sections = packedSectionsOf(stream);
    if (sections.empty() || random() % 8 == 0) return alterBytes(stream);
    PackedSection& section = sections[random() % sections.size()];
    alterBytes(section.content);
    uLong size = compressBound(section.content.size());
    std::string packed(size, 0);
    compress2(reinterpret_cast<Bytef*>(packed.data()), &size,
              reinterpret_cast<const Bytef*>(section.content.data()), section.content.size(),
              Z_BEST_COMPRESSION);
    packed.resize(std::max<std::size_t>(size, section.length));
    stream.replace(section.start, section.length, packed);
}

template <class AlterBytes>
HRESULT alterFile(const CString& file, std::mt19937& random, AlterBytes&& alterBytes) {
    CountedPtr<IStorage> storage;
    HRESULT result = StgOpenStorage(file, ownReadWrite, storage.out());
    std::vector<CountedPtr<IStorage>> way;
    while (succeeded(result)) {
        way.push_back(storage);
        std::vector<ElementInfo> elements;
        way.back()->EnumElements(&elements);
        if (elements.empty()) break;
        // Often chooses the report's definition, because it is the most complex stream.
        const auto definition = std::ranges::find(elements, u"Contents", &ElementInfo::name);
        const ElementInfo& element =
            definition != elements.end() && random() % 2 ? *definition : elements[random() % elements.size()];
        if (element.kind == ElementKind::stream) {
            std::string stream;
            result = readStream(*way.back(), element.name, stream);
            if (failed(result)) break;
            alterStream(stream, random, alterBytes);
            result = writeStream(*way.back(), element.name, stream);
            break;
        }
        result = way.back()->OpenStorage(element.name, ownReadWrite, storage.out());
    }
    // Closes the storages from the innermost to the outermost.
    storage = {};
    while (!way.empty()) way.pop_back();
    return result;
}

}  // namespace varnock
