/*
 * Pairs a device with a mapping from twips to its logical units and forwards drawing, clipping and
 * print job calls through both. Pixels need a second step, which the device itself performs.
 * Without a device, drawing does nothing and queries return defaults or false. Contexts can form a
 * chain through `parent_`, kept valid by the notices that dependants receive. The font is dropped
 * wherever the device may lose it: on attaching, detaching, page changes and destruction.
 */
#include "foundation/drawing/draw_context.h"

#include "foundation/drawing/global_memory.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZDrawContext, CZObjectWithDependencies)

CZDrawContext::CZDrawContext(DeviceContextPtr device, LONG zoomNumerator, LONG zoomDenominator,
                             POINT origin) {
    attachZoomedAt(std::move(device), zoomNumerator, zoomDenominator, origin);
}

// Dependants are told first, while this object is still whole, because contexts that have it as
// parent respond by removing themselves from its list. Then it leaves its own parent, which would
// otherwise keep a dangling pointer.
CZDrawContext::~CZDrawContext() {
    notifyDependants(hint::deleted);
    leaveParent();
    if (font_) selectFont(nullptr);
}

void CZDrawContext::attachZoomedAt(DeviceContextPtr device, LONG numerator, LONG denominator, POINT origin) {
    device_ = std::move(device);
    // The font was selected in the former device. If it were still remembered, `selectFont` would
    // take it as selected and skip the new device.
    font_.reset();
    zoomNumerator_ = numerator;
    zoomDenominator_ = denominator;
    if (!device_) {
        mapping_ = TwipsMapping();
        mapping_.setOrigin(origin);
        return;
    }
    const SIZE dots = device_->device().dotsPerInch;
    const POINT inch = device_->toLogical(POINT{dots.cx, dots.cy});
    // Subtracting the converted zero point cancels any offset of the device's logical origin and
    // keeps the sign of an axis that points upwards.
    const POINT zero = device_->toLogical(POINT{0, 0});
    // The scale is zoom times logical units per inch, over twips per inch. At 96 units per inch
    // and a zoom of 3/2 it is 288/2880, so 1440 twips become 144 units.
    mapping_ = TwipsMapping(numerator * (inch.x - zero.x), denominator * twipsPerInch,
                            numerator * (inch.y - zero.y), denominator * twipsPerInch, origin);
}

// The font is deselected while the device is still here, so that the device doesn't leave with a
// font of this context.
DeviceContextPtr CZDrawContext::detach() {
    selectFont(nullptr);
    leaveParent();
    return std::move(device_);
}

// Null only ends the present link. The chain must never form a circle, because measuring follows
// it until a context has no parent.
void CZDrawContext::setParent(CZDrawContext* parent) {
    leaveParent();
    parent_ = parent;
    if (parent_) parent_->addDependant(this);
}

void CZDrawContext::leaveParent() {
    // Clears `parent_` before calling the former parent, so a repeated call finds nothing left to
    // do.
    if (CZDrawContext* former = std::exchange(parent_, nullptr)) former->removeDependant(this);
}

void CZDrawContext::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted && sender == parent_) leaveParent();
}

void CZDrawContext::getZoom(LONG& numerator, LONG& denominator) const {
    numerator = zoomNumerator_;
    denominator = zoomDenominator_;
}

POINT CZDrawContext::toDevicePoint(POINT twips, bool throughDevice) const {
    const POINT point = mapping_.toDevicePoint(twips);
    return throughDevice && device_ ? device_->toDevice(point) : point;
}

RECT CZDrawContext::toDeviceRect(const RECT& twips, bool throughDevice) const {
    const RECT rectangle = mapping_.toDeviceRect(twips);
    return throughDevice && device_ ? device_->toDevice(rectangle) : rectangle;
}

// Reverses `toDevicePoint`, so the device's conversion comes first here and the mapping second.
POINT CZDrawContext::toLogicalPoint(POINT device, bool throughDevice) const {
    return mapping_.toLogicalPoint(throughDevice && device_ ? device_->toLogical(device) : device);
}

RECT CZDrawContext::toLogicalRect(const RECT& device, bool throughDevice) const {
    return mapping_.toLogicalRect(throughDevice && device_ ? device_->toLogical(device) : device);
}

namespace {

// Converts a length from the device's dots to twips.
SIZE inTwips(SIZE length, const DeviceInfo& device) {
    // Uses the device's resolution and not the mapping, so zoom and origin don't affect paper
    // sizes. At 600 dots per inch, 5100 dots are 12240 twips, or 8.5 inches.
    return {mulDiv(length.cx, twipsPerInch, device.dotsPerInch.cx),
            mulDiv(length.cy, twipsPerInch, device.dotsPerInch.cy)};
}

}  // namespace

SIZE CZDrawContext::getPhysicalSize() const {
    return device_ ? inTwips(device_->device().physicalSize, device_->device())
                   : SIZE{twipsPerInch, twipsPerInch};
}

SIZE CZDrawContext::getPageSize() const {
    return device_ ? inTwips(device_->device().printableSize, device_->device())
                   : SIZE{twipsPerInch, twipsPerInch};
}

POINT CZDrawContext::getPrintableOffset() const {
    if (!device_) return {};
    const POINT offset = device_->device().printableOffset;
    const SIZE twips = inTwips({offset.x, offset.y}, device_->device());
    return {twips.cx, twips.cy};
}

void CZDrawContext::fillRect(const RECT& twips, const Brush& brush) {
    if (device_) device_->fillRect(mapping_.toDeviceRect(twips), brush);
}

POINT CZDrawContext::moveTo(POINT twips) {
    return device_ ? mapping_.toLogicalPoint(device_->moveTo(mapping_.toDevicePoint(twips))) : POINT();
}

void CZDrawContext::lineTo(POINT twips) {
    if (device_) device_->lineTo(mapping_.toDevicePoint(twips));
}

bool CZDrawContext::drawDib(const CZGlobalMemory& bitmap, const RECT& twips) {
    return device_ && bitmap.draw(*device_, mapping_.toDeviceRect(twips));
}

bool CZDrawContext::createClipRegion(Region& region) const {
    if (!device_) return false;
    // The region is in the device's pixels, unlike the twips of `getClipBox`, and
    // `selectClipRegion` passes it on unconverted. An axis that points upwards can swap the edges,
    // hence the normalizing.
    region = Region(normalized(device_->toDevice(device_->clipBox())));
    return true;
}

bool CZDrawContext::selectClipRegion(const Region& region) {
    if (!device_) return false;
    device_->selectClip(region);
    return true;
}

void CZDrawContext::intersectClipRect(const RECT& twips) {
    if (device_) device_->intersectClip(mapping_.toDeviceRect(twips));
}

void CZDrawContext::addLink(const RECT& twips, TextView address) {
    if (device_) device_->addLink(mapping_.toDeviceRect(twips), address);
}

bool CZDrawContext::getClipBox(RECT& twips) const {
    if (!device_) return false;
    twips = mapping_.toLogicalRect(device_->clipBox());
    return true;
}

bool CZDrawContext::startDoc(TextView documentName, TextView outputName) {
    return device_ && device_->startJob(documentName, outputName);
}

bool CZDrawContext::startPage() {
    // Forgets the font, so that the first `selectFont` on the page really selects one instead of
    // returning early.
    selectFont(nullptr);
    return device_ && device_->startPage();
}

bool CZDrawContext::endPage() {
    selectFont(nullptr);
    return device_ && device_->endPage();
}

bool CZDrawContext::endDoc(bool abort) {
    // Without a device, aborting counts as done, but ending a job counts as failed.
    if (!device_) return abort;
    if (!abort) return device_->endJob();
    device_->abortJob();
    return true;
}

}  // namespace varnock
