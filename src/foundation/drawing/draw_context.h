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

// A context may have a parent: text is then measured by the root of the chain, the printer's context say,
// while it is drawn here, so that lines break equally on screen and paper.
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
    // For contexts whose fonts were made by the font manager of this very device.
    void useCachedDeviceFonts(bool use) noexcept { cachedDeviceFonts_ = use; }

    const TwipsMapping& mapping() const noexcept { return mapping_; }
    // With `throughDevice` the device side is in the physical units below the device context's own mapping.
    POINT toDevicePoint(POINT twips, bool throughDevice = false) const;
    RECT toDeviceRect(const RECT& twips, bool throughDevice = false) const;
    POINT toLogicalPoint(POINT device, bool throughDevice = false) const;
    RECT toLogicalRect(const RECT& device, bool throughDevice = false) const;
    SIZE scaleToDevice(SIZE twips) const { return mapping_.scaleToDevice(twips); }
    SIZE toLogicalSize(SIZE device) const { return mapping_.toLogicalSize(device); }

    // The paper, the printable area and where it begins.
    SIZE getPhysicalSize() const;
    SIZE getPageSize() const;
    POINT getPrintableOffset() const;

    // On failure, and for no font, the stock font is selected.
    bool selectFont(LogicalFont* font, WORD angle = 0);
    DeviceFontPtr selectFontObject(const DeviceFontPtr& font);

    void fillRect(const RECT& twips, const Brush& brush);
    POINT moveTo(POINT twips);
    void lineTo(POINT twips);
    bool drawDib(const CZGlobalMemory& bitmap, const RECT& twips);
    // Advances in twips, one a unit; without them the text takes the widths that the root context measures,
    // and plain text is drawn without any allocation.
    bool drawText(POINT start, DWORD options, const RECT& clip, TextView text,
                  std::span<const LONG> advances = {}, DWORD alignment = 0,
                  const RotatedFrame* frame = nullptr);
    // Like `drawText`, with advances in device units.
    bool drawStringUniscribe(POINT start, DWORD options, const RECT& clip, TextView text,
                             std::span<const LONG> deviceAdvances, DWORD alignment,
                             const RotatedFrame* frame);

    // A run that was shaped with `measuringFont`, in the root context's device units.
    bool drawGlyphRun(POINT start, DWORD options, const RECT& clip, const GlyphRun& run, DWORD alignment = 0,
                      const RotatedFrame* frame = nullptr);
    // The selected font as the root context has it; none without a device or an installed font.
    const ScaledFont* measuringFont();
    const TwipsMapping& measuringMapping() const noexcept;

    bool createClipRegion(Region& region) const;
    bool selectClipRegion(const Region& region);
    void intersectClipRect(const RECT& twips);
    void addLink(const RECT& twips, TextView address);
    bool getClipBox(RECT& twips) const;

    SIZE getTextExtent(TextView text);
    // Where each unit ends, counted from the start, or its advance.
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
    // Those of a page come again in each record; the last one used comes first.
    std::array<DeviceFontPtr, 8> madeFonts_;
    LogicalFontPtr font_;
    WORD angle_ = 0;
};

}  // namespace varnock
