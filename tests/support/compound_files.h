// Functions that write and read streams of compound files in one call.
#pragma once

#include <map>
#include <string>

#include <gtest/gtest.h>

#include "platform/storage/storage.h"
#include "platform/text/code_page.h"
#include "support/text.h"

namespace varnock {

inline constexpr DWORD ownReadWrite = stgm::readWrite | stgm::shareExclusive;
inline constexpr DWORD ownRead = stgm::read | stgm::shareExclusive;

inline HRESULT writeStream(IStorage& storage, TextView name, std::string_view content) {
    CountedPtr<IStream> stream;
    const HRESULT result = storage.CreateStream(name, ownReadWrite | stgm::create, stream.out());
    return failed(result) ? result
                          : stream->Write(content.data(), static_cast<ULONG>(content.size()), nullptr);
}

inline HRESULT readStream(IStorage& storage, TextView name, std::string& content) {
    CountedPtr<IStream> stream;
    HRESULT result = storage.OpenStream(name, ownRead, stream.out());
    if (failed(result)) return result;
    ElementInfo info;
    if (result = stream->Stat(&info); failed(result)) return result;
    content.resize(info.size);
    ULONG done = 0;
    result = stream->Read(content.data(), static_cast<ULONG>(content.size()), &done);
    return done == content.size() || failed(result) ? result : STG_E_READFAULT;
}

inline std::string contentOf(IStorage& storage, TextView name) {
    std::string content;
    EXPECT_EQ(readStream(storage, name, content), S_OK) << narrow(name);
    return content;
}

// The contents of all streams by their paths. Storages have paths that end in "/" and no content.
using Contents = std::map<std::string, std::string>;

inline HRESULT readContents(IStorage& storage, Contents& contents, const std::string& path = {}) {
    std::vector<ElementInfo> elements;
    HRESULT result = storage.EnumElements(&elements);
    for (const ElementInfo& element : elements) {
        if (failed(result)) break;
        const std::string name = path + narrow(element.name);
        if (element.kind == ElementKind::stream) {
            result = readStream(storage, element.name, contents[name]);
            continue;
        }
        contents[name + "/"];
        CountedPtr<IStorage> child;
        result = storage.OpenStorage(element.name, ownRead, child.out());
        if (succeeded(result)) result = readContents(*child, contents, name + "/");
    }
    return result;
}

inline Contents contentsOf(IStorage& storage) {
    Contents contents;
    EXPECT_EQ(readContents(storage, contents), S_OK);
    return contents;
}

}  // namespace varnock
