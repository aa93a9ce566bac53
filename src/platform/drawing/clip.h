// Where a context may draw.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "platform/drawing/path.h"
#include "platform/drawing/pens.h"
#include "platform/drawing/region.h"

namespace varnock {

// Only what lies in the region and in all shapes is drawn; without a region and shapes, everything is.
struct Clip {
    struct Shape {
        Path path;
        FillMode mode;
    };
    std::optional<Region> region;
    std::vector<std::shared_ptr<const Shape>> shapes;
};

}  // namespace varnock
