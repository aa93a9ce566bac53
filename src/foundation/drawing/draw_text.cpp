// Fonts and text on a drawing context.
#include <algorithm>
#include <new>

#include "foundation/drawing/draw_context.h"

namespace varnock {

// Keeps the most recently used font in front. If C is wanted from A, B, C, the order becomes C, A,
// B. On a miss, the last slot, which holds the font unused for longest, is overwritten and moved
// to the front. A font without a face is not reused but created again. The result refers to the
// front slot, whose content the next call may change, so copy the pointer to keep it.
const DeviceFontPtr& CZDrawContext::makeFont(const LOGFONTW& description) {
    const auto isWanted = [&](const DeviceFontPtr& font) {
        return font && font->description() == description && font->match().face;
    };
    auto place = std::ranges::find_if(madeFonts_, isWanted);
    if (place == madeFonts_.end()) *--place = DeviceFont::create(description);
    std::rotate(madeFonts_.begin(), place, place + 1);
    return madeFonts_.front();
}

// Returns true if the wanted font is selected, or if null was asked for and there is a device. If
// the font can't be had, a stock font is selected and the result is false. The early return
// compares font and angle only, so whoever changes the device's font by other means must reset
// `font_`.
bool CZDrawContext::selectFont(LogicalFont* font, WORD angle) {
    if (font && font == font_ && angle == angle_) return true;
    if (!device_) return false;
    DeviceFontPtr wanted;
    if (font) {
        LOGFONTW description;
        const DeviceFontPtr& own = font->getDeviceFont();
        if (!cachedDeviceFonts_) {
            font->toLogFont(description, false);
            // The height is in twips until here: 240 twips become 16 units at 96 units per inch. A
            // description taken from the printer's font below is already in device units and must
            // not be scaled again.
            description.lfHeight = mapping_.scaleToDevice({0, description.lfHeight}).cy;
        } else if (own) {
            description = own->description();
        }
        // Windows font descriptions count in tenths of a degree, so 90 degrees become 900.
        if (angle) description.lfEscapement = description.lfOrientation = angle * 10;
        // Uses the font that was created for the printer, unless the text must be turned.
        if (cachedDeviceFonts_ && (!own || angle == 0)) {
            wanted = own;
        } else {
            wanted = makeFont(description);
        }
    }
    const bool selected = wanted && device_->select(wanted);
    if (!selected) {
        try {
            device_->select(stockFont(cachedDeviceFonts_ ? StockFont::deviceDefault : StockFont::system));
        } catch (const std::bad_alloc&) {
            // Rethrows the exception only if the caller wanted a font: destructors call
            // `selectFont(nullptr)`, which must not throw. The device then keeps its previous font.
            if (font) throw;
        }
    }
    // Remembers only a font that was really selected. After a failure the next call tries again,
    // and `measuringRoot` hands null to the parents.
    font_ = selected ? font : nullptr;
    angle_ = selected ? angle : WORD{0};
    return selected || !font;
}

// Returns the font that was selected before, so that the caller can put it back with a second
// call. If the device reports none, a stock font is selected and the result is null.
DeviceFontPtr CZDrawContext::selectFontObject(const DeviceFontPtr& font) {
    if (!device_) return {};
    // Forgets `font_`, which the device no longer has selected, so that the next `selectFont` selects its
    // font again.
    font_.reset();
    angle_ = 0;
    DeviceFontPtr former = device_->select(font);
    if (!former) device_->select(stockFont(StockFont::system));
    return former;
}

// Walks up to the context without a parent and selects this context's font and angle in each one
// on the way. Measuring therefore changes the parents' selected fonts. Without a parent, it
// returns this context and leaves its selection alone.
CZDrawContext& CZDrawContext::measuringRoot() {
    CZDrawContext* context = this;
    while (CZDrawContext* parent = context->parent_) {
        parent->selectFont(context->font_.get(), context->angle_);
        context = parent;
    }
    return *context;
}

// The extent is in the root's device units, so the root's mapping must convert it, not the one of
// this context.
SIZE CZDrawContext::getTextExtent(TextView text) {
    CZDrawContext& root = measuringRoot();
    return root.device_ ? root.mapping_.toLogicalSize(root.device_->textExtent(text)) : SIZE();
}

// `positions` needs room for at least one entry per UTF-16 unit; further entries stay unchanged.
// It fails if the root has no device.
bool CZDrawContext::getCharacterPositions(TextView text, std::span<LONG> positions, SIZE& size,
                                          bool asAdvances) {
    CZDrawContext& root = measuringRoot();
    if (!root.device_ || positions.size() < text.size()) return false;
    positions = positions.first(text.size());
    size = root.mapping_.toLogicalSize(root.device_->characterPositions(text, positions));
    LONG before = 0;
    for (LONG& position : positions) {
        position = root.mapping_.toLogicalX(position);
        // Subtracts the previous end after conversion, so that the widths add up exactly to the
        // last position: ends of 100, 210 and 300 give 100, 110 and 90.
        if (asAdvances) position -= std::exchange(before, position);
    }
    return true;
}

bool CZDrawContext::drawText(POINT start, DWORD options, const RECT& clip, TextView text,
                             std::span<const LONG> advances, DWORD alignment, const RotatedFrame* frame) {
    if (text.empty()) return true;
    // With equal scales the device can space the text itself, and no advances are needed.
    // Otherwise the root's widths are imposed, so that the text takes up the same room as where it
    // was measured.
    if (advances.empty() && measuresAsItDraws())
        return drawStringUniscribe(start, options, clip, text, {}, alignment, frame);
    std::vector<LONG> widths(advances.begin(), advances.end());
    // The position from which the running totals of the advances are converted to device units: `start` for
    // the caller's advances, but 0 for measured ones, because `getCharacterPositions` counts from there.
    LONG from = angle_ ? start.y : start.x;
    if (widths.empty()) {
        widths.resize(text.size());
        SIZE size;
        if (!getCharacterPositions(text, widths, size, true)) return false;
        from = 0;
    }
    std::vector<LONG> device(widths.size());
    // Turned text is taken to advance along the y axis, so the vertical scale applies, matching
    // the choice of `start.y` above.
    if (angle_) {
        mapping_.toDeviceWidthsY(widths, device, &from);
    } else {
        mapping_.toDeviceWidthsX(widths, device, &from);
    }
    return drawStringUniscribe(start, options, clip, text, device, alignment, frame);
}

// The part that text and glyph runs share. It turns the frame in twips before mapping, converts
// the clip rectangle only if an option uses it, and sets the alignment just for this one call to
// `draw`.
template <class Draw>
bool CZDrawContext::drawAligned(POINT start, DWORD options, const RECT& clip, DWORD alignment,
                                const RotatedFrame* frame, Draw draw) {
    if (!device_) return false;
    if (frame) start = frame->rotatePoint(start);
    const DWORD boxOptions = options & (textOption::opaque | textOption::clipped);
    const RECT box = boxOptions ? mapping_.toDeviceRect(frame ? frame->rotateRect(clip) : clip) : RECT();
    const DWORD former = device_->setTextAlignment(alignment);
    const bool drawn = draw(mapping_.toDevicePoint(start), boxOptions, box);
    device_->setTextAlignment(former);
    return drawn;
}

bool CZDrawContext::drawStringUniscribe(POINT start, DWORD options, const RECT& clip, TextView text,
                                        std::span<const LONG> deviceAdvances, DWORD alignment,
                                        const RotatedFrame* frame) {
    if (text.empty()) return true;
    return drawAligned(start, options, clip, alignment, frame, [&](POINT at, DWORD how, const RECT& box) {
        // `drawAligned` passes on only the opaque and clipped options, so the one about order has
        // to be added again here.
        return device_->textOut(at, how | (options & textOption::tellsOrder), &box, text, deviceAdvances);
    });
}

bool CZDrawContext::drawGlyphRun(POINT start, DWORD options, const RECT& clip, const GlyphRun& run,
                                 DWORD alignment, const RotatedFrame* frame) {
    if (run.glyphs.empty()) return true;
    GlyphRun rescaled;
    if (!measuresAsItDraws()) {
        const TwipsMapping& measured = measuringMapping();
        // Goes from the root's device units through twips to the units of this device: 50 units at
        // 600 per inch are 120 twips, or 8 units at 96 per inch.
        const auto convert = [&](LONG length) {
            return mapping_.scaleToDeviceX(measured.toLogicalX(length));
        };
        rescaled = run;
        // Converts the sum of the advances up to each glyph, so that rounding errors don't add up along the
        // line.
        std::int64_t sum = 0;
        LONG before = 0;
        for (PlacedGlyph& glyph : rescaled.glyphs) {
            sum += glyph.advance;
            // The sum is clamped while it still has 64 bits, so the cast to LONG can't wrap
            // around. If 10, 20 and 30 convert to 3, 7 and 10, the advances become 3, 4 and 3,
            // whereas converting each 10 alone would end at 9.
            const LONG end = convert(static_cast<LONG>(std::clamp<std::int64_t>(sum, -(1 << 28), 1 << 28)));
            glyph = {glyph.glyph, end - std::exchange(before, end), convert(glyph.dx), convert(glyph.dy),
                     glyph.unit};
        }
    }
    // `run` has glyphs at this point, so an empty `rescaled` means that no conversion was needed.
    const GlyphRun& drawn = rescaled.glyphs.empty() ? run : rescaled;
    return drawAligned(start, options, clip, alignment, frame, [&](POINT at, DWORD how, const RECT& box) {
        return device_->glyphsOut(at, how, &box, std::span(&drawn, 1));
    });
}

// `measuringRoot` first selects the font in the root, so the result matches this context's font.
// It points into the root's device, so fetch it again after selecting another font.
const ScaledFont* CZDrawContext::measuringFont() {
    const DeviceContext* device = measuringRoot().device();
    return device && device->scaledFont().face ? &device->scaledFont() : nullptr;
}

// Unlike `measuringRoot`, it selects no fonts on its way up, so scales can be compared without
// side effects.
const TwipsMapping& CZDrawContext::measuringMapping() const noexcept {
    return parent_ ? parent_->measuringMapping() : mapping_;
}

}  // namespace varnock
