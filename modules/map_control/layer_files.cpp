#include "layer_files.h"

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "charts/maps/map_control_protocol.h"
#include "geojson.h"
#include "platform/files/folder_names.h"
#include "platform/files/native_path.h"
#include "platform/modules/loader.h"
#include "platform/objects/exceptions.h"
#include "platform/settings/registry.h"
#include "platform/storage/disk_bytes.h"
#include "platform/storage/read_failures.h"
#include "platform/text/code_page.h"

namespace varnock::map {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t maxLayerFileSize = 128 << 20;

// Throws if files can't be read for the moment, because the map would otherwise lack its regions.
void throwFailureOfMachine(int systemError) {
    const HRESULT result = systemError == EIO ? STG_E_READFAULT : storageResultFromErrno(systemError);
    if (isFailureOfMachine(result)) throw COleException(result);
}

CString withoutExtension(const CString& fileName) {
    const LONG dot = fileName.findLast(u'.');
    return dot > 0 ? fileName.left(dot) : fileName;
}

}  // namespace

std::vector<LayerFile> listLayerFiles() {
    std::map<CString, LayerFile> byName;
    for (const CString& folder : {registry::text(registry::productKey, folderSetting).value_or(CString()),
                                  currentInstanceFolder() + u"maps"}) {
        std::error_code error;
        if (folder.empty()) continue;
        const fs::path place = nativePath(folder);
        for (const fs::path native : namesInFolder(place, error)) {
            const CString extension = comparableName(textFromNative(native.extension().string()));
            if (extension != u".geojson" && extension != u".json") continue;
            const CString fileName = textFromNative(native.string());
            const CString name = withoutExtension(fileName);
            byName.try_emplace(comparableName(name), LayerFile{name, fileName, (place / native).string()});
        }
        throwFailureOfMachine(error.value());
    }
    std::vector<LayerFile> files;
    for (auto& [name, file] : byName) files.push_back(std::move(file));
    return files;
}

LayerFile findLayerFile(TextView path) {
    const CString fileName = path.substr(path.find_last_of(u"/\\:") + 1);
    const CString name = withoutExtension(fileName);
    for (LayerFile& file : listLayerFiles()) {
        if (comparableName(file.name) == comparableName(name)) return std::move(file);
    }
    return {name, fileName, {}};
}

std::shared_ptr<const LayerContent> readLayerFile(const LayerFile& file) {
    struct Known {
        fs::file_time_type changed;
        std::uintmax_t size = 0;
        std::shared_ptr<const LayerContent> content;
    };
    struct Cache {
        std::mutex lock;
        std::map<std::string, Known> files;
    };
    static Cache cache;

    std::error_code error;
    const std::uintmax_t size = fs::file_size(file.path, error);
    throwFailureOfMachine(error.value());
    if (error || size > maxLayerFileSize) return std::make_shared<LayerContent>();
    const fs::file_time_type changed = fs::last_write_time(file.path, error);

    const std::lock_guard hold(cache.lock);
    Known& known = cache.files[file.path];
    if (known.content && known.changed == changed && known.size == size) return known.content;
    std::ifstream stream(file.path, std::ios::binary);
    if (!stream.is_open()) throwFailureOfMachine(errno);
    std::shared_ptr<const LayerContent> content;
    try {
        content = std::make_shared<const LayerContent>(readGeoJson(stream));
    } catch (const std::ios_base::failure&) {
        throw COleException(STG_E_READFAULT);
    }
    // Caches nothing for a file that couldn't be opened, because it may be readable the next time.
    if (stream.is_open()) known = {changed, size, content};
    return content;
}

}  // namespace varnock::map
