// Drawing and measuring in twips on any device.
#pragma once

#include <array>
#include <span>

#include "foundation/drawing/logical_font.h"
#include "foundation/drawing/rotated_frame.h"
#include "foundation/drawing/twips_mapping.h"
#include "foundation/objects/dependants.h"
#include "platform/drawing/device_context.h"

namespace varnock {

class CZGlobalMemory;

// A context that draws in twips. If it has a parent, text is measured by the root of the chain, such as the
// printer's context, and only drawn here, so that lines wrap equally on screen and paper.
class CZDrawContext : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(CZDrawContext)

    CZDrawContext() = default;
    explicit CZDrawContext(DeviceContextPtr device) { attach(std::move(device)); }
    CZDrawContext(DeviceContextPtr device, LONG zoomNumerator, LONG zoomDenominator, POINT origin = {});
    ~CZDrawContext() override;
    CZDrawContext(const CZDrawContext&) = delete;
    CZDrawContext& operator=(const CZDrawContext&) = delete;

    void attach(DeviceContextPtr device) { attachZoomedAt(std::move(device), 1, 1, {}); }
    void attachZoomed(DeviceContextPtr device, LONG numerator, LONG denominator) {
        attachZoomedAt(std::move(device), numerator, denominator, {});
    }
    void attachZoomedAt(DeviceContextPtr device, LONG numerator, LONG denominator, POINT origin);
    DeviceContextPtr detach();
    DeviceContext* device() const noexcept { return device_.get(); }

    void setParent(CZDrawContext* parent);
    CZDrawContext* parent() const noexcept { return parent_; }
    void setOrigin(POINT origin) { mapping_.setOrigin(origin); }
    void getZoom(LONG& numerator, LONG& denominator) const;
    // Sets whether `selectFont` uses the fonts that were created for the report's printer, instead of
    // creating fonts for this device. Use it only if this context has the printer's scale.
    void useCachedDeviceFonts(bool use) noexcept { cachedDeviceFonts_ = use; }

    const TwipsMapping& mapping() const noexcept { return mapping_; }
    // Convert between twips and the device context's logical units. With `throughDevice`, convert between
    // twips and the device's pixels.
    POINT toDevicePoint(POINT twips, bool throughDevice = false) const;
    RECT toDeviceRect(const RECT& twips, bool throughDevice = false) const;
    POINT toLogicalPoint(POINT device, bool throughDevice = false) const;
    RECT toLogicalRect(const RECT& device, bool throughDevice = false) const;
    SIZE scaleToDevice(SIZE twips) const { return mapping_.scaleToDevice(twips); }
    SIZE toLogicalSize(SIZE device) const { return mapping_.toLogicalSize(device); }

    // Return the size of the paper, the size of its printable area, and where that area begins.
    SIZE getPhysicalSize() const;
    SIZE getPageSize() const;
    POINT getPrintableOffset() const;

    // Selects the font, turned by `angle` degrees. If it is null or can't be selected, selects a stock font.
    bool selectFont(LogicalFont* font, WORD angle = 0);
    DeviceFontPtr selectFontObject(const DeviceFontPtr& font);

    void fillRect(const RECT& twips, const Brush& brush);
    POINT moveTo(POINT twips);
    void lineTo(POINT twips);
    bool drawDib(const CZGlobalMemory& bitmap, const RECT& twips);
    // Draws text. `advances` are the widths of its UTF-16 units, in twips; if they are empty, the root
    // context measures the text.
    bool drawText(POINT start, DWORD options, const RECT& clip, TextView text,
                  std::span<const LONG> advances = {}, DWORD alignment = 0,
                  const RotatedFrame* frame = nullptr);
    // Like `drawText`, with advances in device units.
    bool drawStringUniscribe(POINT start, DWORD options, const RECT& clip, TextView text,
                             std::span<const LONG> deviceAdvances, DWORD alignment,
                             const RotatedFrame* frame);

    // Draws a run that was shaped with `measuringFont`. Its lengths are in the root context's device units.
    bool drawGlyphRun(POINT start, DWORD options, const RECT& clip, const GlyphRun& run, DWORD alignment = 0,
                      const RotatedFrame* frame = nullptr);
    // Returns the selected font as scaled by the root context. Null without a device or an installed font.
    const ScaledFont* measuringFont();
    const TwipsMapping& measuringMapping() const noexcept;

    bool createClipRegion(Region& region) const;
    bool selectClipRegion(const Region& region);
    void intersectClipRect(const RECT& twips);
    void addLink(const RECT& twips, TextView address);
    bool getClipBox(RECT& twips) const;

    SIZE getTextExtent(TextView text);
    // Gets where each UTF-16 unit ends, in twips from the start, or with `asAdvances` its width.
    bool getCharacterPositions(TextView text, std::span<LONG> positions, SIZE& size, bool asAdvances = false);

    bool startDoc(TextView documentName, TextView outputName);
    bool startPage();
    bool endPage();
    bool endDoc(bool abort);

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

private:
    const DeviceFontPtr& makeFont(const LOGFONTW& description);
    void leaveParent();
    CZDrawContext& measuringRoot();
    bool measuresAsItDraws() const noexcept { return mapping_.hasScaleOf(measuringMapping()); }
    template <class Draw>
    bool drawAligned(POINT start, DWORD options, const RECT& clip, DWORD alignment, const RotatedFrame* frame,
                     Draw draw);

    DeviceContextPtr device_;
    CZDrawContext* parent_ = nullptr;
    LONG zoomNumerator_ = 1;
    LONG zoomDenominator_ = 1;
    TwipsMapping mapping_;
    bool cachedDeviceFonts_ = false;
    // The fonts that `makeFont` created, the last used one first. All records of a page use the same few.
    std::array<DeviceFontPtr, 8> madeFonts_;
    LogicalFontPtr font_;
    WORD angle_ = 0;
};

}  // namespace varnock
