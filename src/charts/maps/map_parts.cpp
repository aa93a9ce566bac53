#include "charts/maps/map_parts.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <mutex>

#include "foundation/files/file_finder.h"
#include "platform/modules/loader.h"

namespace varnock {

map::CreateObject* findMapControlModule() {
    struct Loaded {
        std::mutex lock;
        LoadedModule module;
        map::CreateObject* create = nullptr;
    };
    // Never destroyed, because reports that hosts leave open have controls while the process exits.
    static Loaded& loaded = *new Loaded;

    const std::lock_guard hold(loaded.lock);
    CZFileFinder finder;
    if (loaded.create || finder.initForModules(u"map_control.dll")) return loaded.create;
    for (CString path; !loaded.create && finder.next(path);) {
        loaded.module = LoadedModule(path);
        if (loaded.module) loaded.create = loaded.module.entry<map::CreateObject>(map::createObjectName);
    }
    return loaded.create;
}

LONG truncatedMapNumber(double value) {
    return std::isnan(value) ? 0 : static_cast<LONG>(std::clamp(value, -1e9, 1e9));
}

void setFontSize(const MapPart<IMapLook>& look, double points) {
    look.get(&IMapLook::get_TextFont)
        .call(&IFontDisp::put_Size, std::bit_cast<CY>(std::llround(points * 10000)));
}

}  // namespace varnock
