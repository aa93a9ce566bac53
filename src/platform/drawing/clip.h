// The area in which a device context may draw.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "platform/drawing/path.h"
#include "platform/drawing/pens.h"
#include "platform/drawing/region.h"

namespace varnock {

// The intersection of the region and all shapes. Without a region and shapes, nothing is clipped.
struct Clip {
    struct Shape {
        Path path;
        FillMode mode;
    };
    std::optional<Region> region;
    std::vector<std::shared_ptr<const Shape>> shapes;
};

}  // namespace varnock
