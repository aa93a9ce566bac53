#include "platform/drawing/device_context.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/drawing/draw_target.h"

namespace varnock {

namespace {

// Far outside every device, but small enough that the distance between two such points fits in a LONG.
constexpr LONG furthest = (1 << 30) - 1;

LONG rounded(double value) {
    // The negated comparison also covers NaN, which becomes 0.
    if (!(std::abs(value) < furthest)) return value > 0 ? furthest : value < 0 ? -furthest : 0;
    return static_cast<LONG>(value + std::copysign(0.5, value));
}

POINT rounded(PathPoint point) {
    return {rounded(point.x), rounded(point.y)};
}

// Returns the logical units per inch, or 0 for modes without a fixed scale.
LONG unitsPerInch(MappingMode mode) {
    switch (mode) {
        case MappingMode::lowMetric:
            return 254;
        case MappingMode::highMetric:
            return 2540;
        case MappingMode::lowEnglish:
            return 100;
        case MappingMode::highEnglish:
            return 1000;
        case MappingMode::twips:
            return 1440;
        default:
            return 0;
    }
}

}  // namespace

DeviceContext::DeviceContext(const DeviceInfo& device, std::unique_ptr<DrawTarget> target)
    : HandleObject(kind), device_(device), target_(std::move(target)) {
    state_.dotsPerInch = device.dotsPerInch;
}

DeviceContext::~DeviceContext() = default;

int DeviceContext::save() {
    saved_.push_back(state_);
    return static_cast<int>(saved_.size());
}

bool DeviceContext::restore(int state) {
    const auto count = static_cast<int>(saved_.size());
    const int index = state < 0 ? count + state : state - 1;
    if (state == 0 || index < 0 || index >= count) return false;
    state_ = std::move(saved_[static_cast<std::size_t>(index)]);
    saved_.resize(static_cast<std::size_t>(index));
    clipChanged_ = true;
    mappingChanged();
    return true;
}

void DeviceContext::setMapping(MappingMode mode) {
    if (mode == state_.mapping) return;
    state_.mapping = mode;
    const SIZE dots = state_.dotsPerInch;
    if (mode == MappingMode::text) {
        state_.windowExtent = state_.viewportExtent = {1, 1};
    } else if (const LONG units = unitsPerInch(mode)) {
        state_.windowExtent = {units, units};
        state_.viewportExtent = {dots.cx, -dots.cy};  // y runs upwards
    } else if (mode == MappingMode::isotropic) {
        state_.windowExtent = {254, 254};
        state_.viewportExtent = {dots.cx, -dots.cy};
    }
    mappingChanged();
}

SIZE DeviceContext::setWindowExtent(SIZE extent) {
    const SIZE former = state_.windowExtent;
    if (state_.mapping >= MappingMode::isotropic && extent.cx && extent.cy) {
        state_.windowExtent = extent;
        mappingChanged();
    }
    return former;
}

SIZE DeviceContext::setViewportExtent(SIZE extent) {
    const SIZE former = state_.viewportExtent;
    if (state_.mapping >= MappingMode::isotropic && extent.cx && extent.cy) {
        state_.viewportExtent = extent;
        mappingChanged();
    }
    return former;
}

POINT DeviceContext::setWindowOrigin(POINT origin) {
    const POINT former = std::exchange(state_.windowOrigin, origin);
    mappingChanged();
    return former;
}

POINT DeviceContext::setViewportOrigin(POINT origin) {
    const POINT former = std::exchange(state_.viewportOrigin, origin);
    mappingChanged();
    return former;
}

void DeviceContext::setWorldTransform(const Transform& world) {
    // Ignores a transform without a usable inverse, which would flatten drawings to a line or enlarge them
    // beyond all bounds.
    for (const double part : {world.xx, world.xy, world.yx, world.yy, world.dx, world.dy}) {
        if (!(std::abs(part) < 1e9)) return;
    }
    if (std::abs(world.xx * world.yy - world.xy * world.yx) < 1e-12) return;
    state_.world = world;
    mappingChanged();
}

void DeviceContext::mappingChanged() {
    double x = static_cast<double>(state_.viewportExtent.cx) / state_.windowExtent.cx;
    double y = static_cast<double>(state_.viewportExtent.cy) / state_.windowExtent.cy;
    if (state_.mapping == MappingMode::isotropic) {
        // Reduces the larger scale to the smaller one, so that squares stay squares.
        const SIZE dots = state_.dotsPerInch;
        const double size = std::min(std::abs(x) / dots.cx, std::abs(y) / dots.cy);
        x = std::copysign(size * dots.cx, x);
        y = std::copysign(size * dots.cy, y);
    }
    const Transform page{x,
                         0,
                         0,
                         y,
                         state_.viewportOrigin.x - x * state_.windowOrigin.x,
                         state_.viewportOrigin.y - y * state_.windowOrigin.y};
    toDevice_ = state_.world.then(page).then(state_.picture);
    const Transform& w = state_.world;
    const bool turned = (w.xy != 0 || w.yx != 0 || (w.xx < 0 && w.yy < 0)) && w.xx * w.yy > w.xy * w.yx;
    baselineAngle_ = state_.pictureAngle;
    if (turned)
        baselineAngle_ += std::atan2(-w.yx * std::abs(y) * (x * y < 0 ? -1 : 1), w.xx * std::abs(x)) * 1800 /
                          std::numbers::pi;
    scaled_.reset();
}

PathPoint DeviceContext::whole(POINT logical) const {
    const PathPoint device = exact(logical);
    return {static_cast<double>(rounded(device.x)), static_cast<double>(rounded(device.y))};
}

POINT DeviceContext::toDevice(POINT logical) const {
    return rounded(exact(logical));
}

POINT DeviceContext::toLogical(POINT device) const {
    return rounded(toDevice_.inverse().apply({static_cast<double>(device.x), static_cast<double>(device.y)}));
}

RECT DeviceContext::toDevice(const RECT& logical) const {
    const POINT a = toDevice(POINT{logical.left, logical.top});
    const POINT b = toDevice(POINT{logical.right, logical.bottom});
    return {a.x, a.y, b.x, b.y};
}

RECT DeviceContext::toLogical(const RECT& device) const {
    const POINT a = toLogical(POINT{device.left, device.top});
    const POINT b = toLogical(POINT{device.right, device.bottom});
    return {a.x, a.y, b.x, b.y};
}

LONG DeviceContext::toLogicalWidth(LONG device) const {
    const double scale = toDevice_.widthScale();
    return scale == 1 ? device : rounded(device / scale);
}

LONG DeviceContext::toLogicalHeight(LONG device) const {
    const double scale = toDevice_.heightScale();
    return scale == 1 ? device : rounded(device / scale);
}

DeviceFontPtr DeviceContext::select(DeviceFontPtr font) {
    if (!font || !font->match().face) return {};
    DeviceFontPtr former = state_.font ? std::move(state_.font) : stockFont(StockFont::system);
    state_.font = std::move(font);
    scaled_.reset();
    return former;
}

int DeviceContext::enterPicture(const Transform& toDevice, SIZE dotsPerInch) {
    const int number = save();
    State fresh;
    fresh.picture = toDevice;
    fresh.pictureAngle = baselineAngle_;
    fresh.dotsPerInch = dotsPerInch;
    fresh.clip = state_.clip;
    fresh.clipAround = std::move(state_.clip);
    state_ = std::move(fresh);
    mappingChanged();
    return number;
}

Region DeviceContext::fromPicture(const Region& region) const {
    if (state_.picture == Transform()) return region;
    std::vector<RECT> rectangles;
    for (const RECT& r : region.rectangles()) {
        const POINT a =
            rounded(state_.picture.apply({static_cast<double>(r.left), static_cast<double>(r.top)}));
        const POINT b =
            rounded(state_.picture.apply({static_cast<double>(r.right), static_cast<double>(r.bottom)}));
        rectangles.push_back(normalized({a.x, a.y, b.x, b.y}));
    }
    return Region(rectangles);
}

void DeviceContext::selectClip(std::optional<Region> region) {
    state_.clip = state_.clipAround;
    clipChanged_ = true;
    if (region) intersectClip(*region);
}

void DeviceContext::intersectClip(const Region& region) {
    intersectDeviceClip(fromPicture(region));
}

void DeviceContext::intersectDeviceClip(const Region& region) {
    if (state_.clip.region) {
        state_.clip.region->intersect(region);
    } else {
        state_.clip.region = region;
    }
    clipChanged_ = true;
}

void DeviceContext::intersectClip(const RECT& rectangle) {
    const RECT device = normalized(toDevice(rectangle));
    if (state_.clip.region) {
        state_.clip.region->intersect(device);
    } else {
        state_.clip.region = Region(device);
    }
    clipChanged_ = true;
}

void DeviceContext::excludeClip(const RECT& rectangle) {
    // Ignores exclusions once the region has this many parts, because each exclusion cuts it into more.
    constexpr std::size_t maxParts = 4096;
    constexpr LONG far = 1 << 28;
    if (state_.clip.region && state_.clip.region->rectangles().size() > maxParts) return;
    if (!state_.clip.region) state_.clip.region = Region(RECT{-far, -far, far, far});
    state_.clip.region->subtract(Region(normalized(toDevice(rectangle))));
    clipChanged_ = true;
}

void DeviceContext::offsetClip(SIZE distance) {
    const POINT zero = toDevice(POINT{0, 0});
    const POINT moved = toDevice(POINT{distance.cx, distance.cy});
    if (state_.clip.region) state_.clip.region->offset(moved.x - zero.x, moved.y - zero.y);
    clipChanged_ = true;
}

RECT DeviceContext::clipBox() const {
    RECT box{0, 0, device_.printableSize.cx, device_.printableSize.cy};
    if (state_.clip.region) box = intersection(box, state_.clip.region->box());
    return toLogical(box);
}

void DeviceContext::addLink(const RECT& area, TextView address) {
    RECT device = normalized(toDevice(area));
    if (state_.clip.region) device = intersection(device, state_.clip.region->box());
    if (target_ && !isEmpty(device)) target_->addLink(device, address);
}

DrawTarget* DeviceContext::clippedTarget() {
    if (target_ && clipChanged_) {
        target_->setClip(state_.clip);
        clipChanged_ = false;
    }
    return target_.get();
}

bool DeviceContext::startJob(TextView title, TextView outputFile) {
    return target_ && target_->startJob(title, outputFile);
}

bool DeviceContext::startPage() {
    clipChanged_ = true;
    return target_ && target_->startPage();
}

bool DeviceContext::endPage() {
    return target_ && target_->endPage();
}

bool DeviceContext::endJob() {
    return target_ && target_->endJob();
}

bool DeviceContext::abortJob() {
    return target_ && target_->abortJob();
}

DeviceContextPtr createScreenContext() {
    constexpr SIZE screen{1920, 1440};
    return DeviceContextPtr(new DeviceContext({{96, 96}, screen, screen, {0, 0}, 32, 1}, nullptr));
}

}  // namespace varnock
