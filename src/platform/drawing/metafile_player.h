// The common part of playing the two forms of metafiles.
#pragma once

#include <span>
#include <unordered_map>
#include <variant>

#include "platform/drawing/metafile_commands.h"

namespace varnock {

class MetafilePlayer {
public:
    MetafilePlayer(const MetafilePlayer&) = delete;
    MetafilePlayer& operator=(const MetafilePlayer&) = delete;

    // Runs the commands. Returns false if some are damaged or the last ones are missing.
    bool play(std::span<const BYTE> commands);

protected:
    // `toLogical` converts the device units of the picture to the logical units of the context.
    MetafilePlayer(DeviceContext& context, Metafile::Form form, const Transform& toLogical, SIZE dotsPerInch);
    // Restores the context's state.
    virtual ~MetafilePlayer() { context_.restore(outerState_); }

    virtual void run(DWORD number, CommandReader& fields) = 0;
    // Runs a command that both forms have, with the same fields in the same order.
    void runShared(EnhancedCommand command, CommandReader& fields);

    // A pen, brush or font. Commands select and delete these by number.
    using Tool = std::variant<std::monostate, Pen, Brush, DeviceFontPtr>;
    void keep(DWORD number, Tool tool) { tools_.insert_or_assign(number, std::move(tool)); }
    // Stores the tool under the lowest free number.
    void keep(Tool tool);
    void select(const Tool& tool);
    void select(DWORD number);
    static Pen makePen(DWORD style, LONG width, COLORREF colour);
    static Pen readPen(CommandReader& fields);
    static Brush readBrush(CommandReader& fields);
    // Reads a font except for its name, because the two forms store that differently.
    static LOGFONTW readFont(CommandReader& fields);

    // Converts text from the code page of the selected font's character set.
    CString widen(std::span<const BYTE> characters) const;
    void setText(const CString& text, POINT start, DWORD options, const RECT& box,
                 std::span<const LONG> advances);
    // Draws the part `source` of a packed bitmap, or the whole bitmap if `source` is empty. With
    // `fromBottom`, the rows of `source` are counted from the bottom.
    void drawBitmap(std::span<const BYTE> header, std::span<const BYTE> bits, RECT source, bool fromBottom,
                    const RECT& target, DWORD operation, bool transparent = false);
    static SIZE readScale(SIZE extent, CommandReader& fields);

    DeviceContext& context_;

private:
    void save();
    void restore(LONG state);
    void drawArc(CommandReader& fields, void (DeviceContext::*draw)(const RECT&, POINT, POINT));

    Metafile::Form form_;
    int outerState_;
    int depth_ = 0;
    std::unordered_map<DWORD, Tool> tools_;
    DWORD lowestFree_ = 0;
};

bool playEnhanced(DeviceContext& context, std::span<const BYTE> bits, const Transform& toLogical,
                  SIZE dotsPerInch);
bool playWindows(DeviceContext& context, std::span<const BYTE> bits, const RECT& target);
// Returns the size in screen pixels that a metafile of the Windows form sets for itself, or 0 by 0 if it sets
// none.
SIZE windowsExtent(std::span<const BYTE> bits);

}  // namespace varnock
