// Writes what is drawn on a context as an enhanced metafile.
#include <algorithm>
#include <cmath>

#include "platform/drawing/draw_target.h"
#include "platform/drawing/metafile_commands.h"

namespace varnock {

namespace {

constexpr DWORD headerSize = 108;
constexpr std::size_t largest = std::size_t{256} << 20;

}  // namespace

struct MetafileRecording {
    std::vector<BYTE> bytes;
    DWORD commands = 0;
    bool overflown = false;
    bool closed = false;
    RECT frame;
    DeviceInfo device;
    // The edges of what was drawn, in device units.
    double left = 1e9, top = 1e9, right = -1e9, bottom = -1e9;

    void put(DWORD value) {
        const std::size_t at = bytes.size();
        bytes.resize(at + sizeof value);
        storeLittle(bytes.data() + at, value);
    }
    void put(LONG value) { put(static_cast<DWORD>(value)); }
    void put(const RECT& r) {
        for (const LONG side : {r.left, r.top, r.right, r.bottom}) put(side);
    }
    void put(std::span<const BYTE> more) {
        bytes.insert(bytes.end(), more.begin(), more.end());
        bytes.resize((bytes.size() + 3) / 4 * 4);
    }

    // Writes a command. `fields` writes its fields.
    template <class Fields>
    void command(EnhancedCommand number, Fields&& fields) {
        if (closed || overflown) return;
        if (bytes.size() > largest) {
            overflown = true;
            return;
        }
        const std::size_t start = bytes.size();
        put(static_cast<DWORD>(number));
        put(DWORD{0});
        fields();
        storeLittle(bytes.data() + start + 4, static_cast<DWORD>(bytes.size() - start));
        ++commands;
    }
    void command(EnhancedCommand number) {
        command(number, [] {});
    }
    void command(EnhancedCommand number, DWORD value) {
        command(number, [&] { put(value); });
    }

    void cover(PathPoint point, double around = 0) {
        left = std::min(left, point.x - around);
        top = std::min(top, point.y - around);
        right = std::max(right, point.x + around);
        bottom = std::max(bottom, point.y + around);
    }
    RECT bounds() const {
        if (left > right) return {0, 0, -1, -1};
        const auto whole = [](double value) { return static_cast<LONG>(std::clamp(value, -1e9, 1e9)); };
        return {whole(std::floor(left)), whole(std::floor(top)), whole(std::ceil(right)) - 1,
                whole(std::ceil(bottom)) - 1};
    }
};

namespace {

class RecorderTarget final : public DrawTarget {
public:
    explicit RecorderTarget(std::shared_ptr<MetafileRecording> recording) : out_(std::move(recording)) {
        using enum EnhancedCommand;
        out_->command(setBackgroundMode, DWORD{1});
        out_->command(setTextAlignment, textAlign::baseline);
    }

    void setClip(const Clip& clip) override {
        using enum EnhancedCommand;
        out_->command(selectClipRegion, [&] {
            constexpr DWORD replace = 5;
            if (!clip.region) {
                out_->put(DWORD{0});
                out_->put(replace);
                return;
            }
            const std::vector<RECT>& parts = clip.region->rectangles();
            const auto size = static_cast<DWORD>(parts.size() * sizeof(RECT));
            constexpr DWORD head = 32;
            out_->put(head + size);
            out_->put(replace);
            out_->put(head);
            out_->put(DWORD{1});
            out_->put(static_cast<DWORD>(parts.size()));
            out_->put(size);
            out_->put(clip.region->box());
            for (const RECT& part : parts) out_->put(part);
        });
        for (const auto& shape : clip.shapes) {
            putPath(shape->path);
            out_->command(setFillMode, static_cast<DWORD>(shape->mode));
            out_->command(clipToPath, DWORD{1});
        }
    }

    void fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) override {
        using enum EnhancedCommand;
        if (brush.style == BrushStyle::hatched) {
            out_->command(setBrushOrigin, [&] {
                out_->put(brushOrigin.x);
                out_->put(brushOrigin.y);
            });
        }
        if (brush_ != brush) {
            replaceTool(brushNumber, brush_.has_value());
            brush_ = brush;
            out_->command(createBrush, [&] {
                out_->put(brushNumber);
                out_->put(static_cast<DWORD>(brush.style));
                out_->put(brush.colour);
                out_->put(static_cast<DWORD>(brush.hatch));
            });
            out_->command(selectObject, brushNumber);
        }
        out_->command(setFillMode, static_cast<DWORD>(mode));
        putPath(path);
        for (const PathPoint& point : path.points()) out_->cover(point);
        out_->command(fillPath, [&] { out_->put(RECT{0, 0, -1, -1}); });
    }

    void stroke(const Path& path, const Pen& pen, double miterLimit) override {
        using enum EnhancedCommand;
        if (pen_ != pen) {
            replaceTool(penNumber, pen_.has_value());
            pen_ = pen;
            out_->command(createExtendedPen, [&] {
                constexpr DWORD geometric = 0x10000;
                out_->put(penNumber);
                for (int i = 0; i < 4; ++i) out_->put(DWORD{0});  // no bitmap
                out_->put(geometric | static_cast<DWORD>(pen.style) | static_cast<DWORD>(pen.cap) << 8 |
                          static_cast<DWORD>(pen.join) << 12);
                out_->put(pen.width);
                out_->put(DWORD{0});
                out_->put(pen.colour);
                out_->put(DWORD{0});
                out_->put(DWORD{0});
            });
            out_->command(selectObject, penNumber);
        }
        out_->command(setMiterLimit, std::bit_cast<DWORD>(static_cast<float>(miterLimit)));
        putPath(path);
        for (const PathPoint& point : path.points()) out_->cover(point, pen.width / 2.0);
        out_->command(strokePath, [&] { out_->put(RECT{0, 0, -1, -1}); });
    }

    void drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) override {
        using enum EnhancedCommand;
        selectFont(font);
        out_->command(setTextColour, colour);
        std::vector<LONG> widths(run.text.size());
        run.addWidths(widths);
        const auto count = static_cast<DWORD>(run.text.size());
        out_->command(text, [&] {
            constexpr DWORD fields = 76;
            const DWORD textSize = (count * 2 + 3) / 4 * 4;
            out_->put(RECT{0, 0, -1, -1});
            out_->put(DWORD{2});  // the graphics mode: readers ignore the scale in the next two fields
            out_->put(std::bit_cast<DWORD>(1.0f));
            out_->put(std::bit_cast<DWORD>(1.0f));
            out_->put(whole(start.x));
            out_->put(whole(start.y));
            out_->put(count);
            out_->put(fields);
            out_->put(run.rightToLeft ? textOption::rightToLeft : DWORD{0});
            out_->put(RECT{0, 0, -1, -1});
            out_->put(fields + textSize);
            out_->put({reinterpret_cast<const BYTE*>(run.text.data()), count * std::size_t{2}});
            for (const LONG width : widths) out_->put(width);
        });
        out_->cover(start, font.em);
        const auto width = static_cast<double>(run.width());
        out_->cover(Transform::alongLine(start, font.escapement).apply({width, 0}), font.em);
    }

    void drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                    Blend blend) override {
        out_->command(EnhancedCommand::setStretchMode, static_cast<DWORD>(mode));
        const GlobalBlockPtr packed = bitmap.toPacked(bitmap.isTransparent() ? 32 : 24);
        if (!packed) {
            out_->overflown = true;
            return;
        }
        constexpr DWORD head = sizeof(BITMAPINFOHEADER);
        const std::span<const BYTE> bytes = packed->bytes();
        const auto putPlaces = [&](DWORD fields) {
            out_->put(fields);
            out_->put(head);
            out_->put(fields + head);
            out_->put(static_cast<DWORD>(bytes.size() - head));
        };
        const SIZE size{target.right - target.left, target.bottom - target.top};
        if (bitmap.isTransparent()) {
            out_->command(EnhancedCommand::alphaBlend, [&] {
                constexpr DWORD blendByPixel = 0x01FF0000;
                out_->put(RECT{0, 0, -1, -1});
                for (const LONG value : {target.left, target.top, size.cx, size.cy}) out_->put(value);
                out_->put(blendByPixel);
                out_->put(source.left);
                out_->put(source.top);
                for (const float part : {1.0f, 0.0f, 0.0f, 1.0f, 0.0f, 0.0f})
                    out_->put(std::bit_cast<DWORD>(part));
                out_->put(DWORD{white});
                out_->put(DWORD{0});
                putPlaces(108);
                out_->put(source.width());
                out_->put(source.height());
                out_->put(bytes);
            });
        } else {
            out_->command(EnhancedCommand::stretchDib, [&] {
                out_->put(RECT{0, 0, -1, -1});
                for (const LONG value : {target.left, target.top, source.left,
                                         bitmap.height() - source.bottom, source.width(), source.height()}) {
                    out_->put(value);
                }
                putPlaces(80);
                out_->put(DWORD{0});
                out_->put(blend == Blend::copy       ? rasterOperation::copy
                          : blend == Blend::multiply ? rasterOperation::sourceAnd
                                                     : rasterOperation::sourceOr);
                out_->put(size.cx);
                out_->put(size.cy);
                out_->put(bytes);
            });
        }
        out_->cover({static_cast<double>(target.left), static_cast<double>(target.top)});
        out_->cover({static_cast<double>(target.right), static_cast<double>(target.bottom)});
    }

private:
    static constexpr DWORD brushNumber = 1, penNumber = 2, fontNumber = 3;

    static LONG whole(double value) { return static_cast<LONG>(std::lround(std::clamp(value, -1e9, 1e9))); }

    // Deletes the tool, if it exists, so that the next one can take its number.
    void replaceTool(DWORD number, bool exists) {
        if (!exists) return;
        constexpr DWORD stockBrush = 0x80000005, stockPen = 0x80000008, stockFont = 0x8000000D;
        out_->command(EnhancedCommand::selectObject, number == brushNumber ? stockBrush
                                                     : number == penNumber ? stockPen
                                                                           : stockFont);
        out_->command(EnhancedCommand::deleteObject, number);
    }

    void selectFont(const ScaledFont& font) {
        LOGFONTW description;
        description.lfHeight = -font.em;
        if (font.stretch != 1) {
            const FontFace::Metrics& m = font.face->metrics();
            description.lfWidth =
                whole(static_cast<double>(m.averageWidth) * font.em / m.unitsPerEm * font.stretch);
        }
        description.lfEscapement = description.lfOrientation = font.escapement;
        description.lfWeight = font.embolden ? boldWeight : font.face->weight();
        description.lfItalic = font.slant || font.face->isItalic();
        description.setFaceName(font.face->family());
        if (font_ == description) return;
        replaceTool(fontNumber, font_.has_value());
        font_ = description;
        out_->command(EnhancedCommand::createFont, [&] {
            constexpr std::size_t whole = 320;  // newer readers expect more fields than LOGFONTW has
            BYTE fields[whole] = {};
            std::memcpy(fields, &description, sizeof description);
            out_->put(fontNumber);
            out_->put(std::span<const BYTE>(fields));
        });
        out_->command(EnhancedCommand::selectObject, fontNumber);
    }

    void putPath(const Path& path) {
        using enum EnhancedCommand;
        out_->command(beginPath);
        const std::vector<Path::Step>& steps = path.steps();
        const PathPoint* point = path.points().data();
        for (std::size_t i = 0; i < steps.size();) {
            if (steps[i] == Path::Step::close) {
                out_->command(closeFigure);
                ++i;
                continue;
            }
            if (steps[i] == Path::Step::move) {
                out_->command(moveTo, [&] { putPoints(point, 1); });
                ++point;
                ++i;
                continue;
            }
            std::size_t end = i;
            while (end < steps.size() && steps[end] == steps[i]) ++end;
            const bool curves = steps[i] == Path::Step::curve;
            const std::size_t count = (end - i) * (curves ? 3 : 1);
            out_->command(curves ? polyBezierTo : polylineTo, [&] {
                out_->put(RECT{0, 0, -1, -1});
                out_->put(static_cast<DWORD>(count));
                putPoints(point, count);
            });
            point += count;
            i = end;
        }
        out_->command(endPath);
    }
    void putPoints(const PathPoint* points, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) {
            out_->put(whole(points[i].x));
            out_->put(whole(points[i].y));
        }
    }

    std::shared_ptr<MetafileRecording> out_;
    std::optional<Brush> brush_;
    std::optional<Pen> pen_;
    std::optional<LOGFONTW> font_;
};

}  // namespace

MetafileRecorder::MetafileRecorder(const RECT& frame, const DeviceContext* like)
    : recording_(std::make_shared<MetafileRecording>()) {
    recording_->frame = frame;
    recording_->device = like ? like->device() : createScreenContext()->device();
    recording_->bytes.resize(headerSize);
    context_ =
        DeviceContextPtr(new DeviceContext(recording_->device, std::make_unique<RecorderTarget>(recording_)));
}

MetafilePtr MetafileRecorder::close() {
    MetafileRecording& r = *recording_;
    if (r.closed) return {};
    r.command(EnhancedCommand::endOfFile, [&] {
        r.put(DWORD{0});
        r.put(DWORD{16});
        r.put(DWORD{20});
    });
    r.closed = true;
    if (r.overflown) return {};

    const RECT bounds = r.bounds();
    const SIZE dots = r.device.dotsPerInch;
    RECT frame = r.frame;
    if (isEmpty(frame)) {
        const auto across = [&](LONG pixels) {
            return static_cast<LONG>(std::int64_t{pixels} * 2540 / dots.cx);
        };
        const auto down = [&](LONG pixels) {
            return static_cast<LONG>(std::int64_t{pixels} * 2540 / dots.cy);
        };
        frame = {across(bounds.left), down(bounds.top), across(bounds.right + 1), down(bounds.bottom + 1)};
        if (isEmpty(frame)) return {};
    }
    const SIZE pixels = r.device.physicalSize;
    const auto millimetres = [](LONG count, LONG perInch) {
        return static_cast<DWORD>(count * 25.4 / perInch + 0.5);
    };
    const auto micrometres = [](LONG count, LONG perInch) {
        return static_cast<DWORD>(count * 25400.0 / perInch + 0.5);
    };

    std::vector<BYTE> body = std::move(r.bytes);
    r.bytes.clear();
    r.put(static_cast<DWORD>(EnhancedCommand::header));
    r.put(headerSize);
    r.put(bounds);
    r.put(frame);
    r.put(DWORD{0x464D4520});
    r.put(DWORD{0x10000});
    r.put(static_cast<DWORD>(body.size()));
    r.put(r.commands + 1);
    r.put(DWORD{4});  // the number of tools, including the unused number 0
    for (int i = 0; i < 3; ++i) r.put(DWORD{0});
    r.put(pixels.cx);
    r.put(pixels.cy);
    r.put(std::max<DWORD>(millimetres(pixels.cx, dots.cx), 1));
    r.put(std::max<DWORD>(millimetres(pixels.cy, dots.cy), 1));
    for (int i = 0; i < 3; ++i) r.put(DWORD{0});
    r.put(micrometres(pixels.cx, dots.cx));
    r.put(micrometres(pixels.cy, dots.cy));
    std::copy(r.bytes.begin(), r.bytes.end(), body.begin());
    return Metafile::fromBits(body);
}

}  // namespace varnock
