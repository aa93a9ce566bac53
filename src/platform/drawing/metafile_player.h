// What playing the two forms of metafiles has in common.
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

    // False for commands that are damaged or end in the middle.
    bool play(std::span<const BYTE> commands);

protected:
    // `toLogical` leads from the picture's device units to the context's logical ones.
    MetafilePlayer(DeviceContext& context, Metafile::Form form, const Transform& toLogical, SIZE dotsPerInch);
    // Brings the context back to what it was.
    virtual ~MetafilePlayer() { context_.restore(outerState_); }

    virtual void run(DWORD number, CommandReader& fields) = 0;
    // The commands that both forms have, with the same fields in the same order.
    void runShared(EnhancedCommand command, CommandReader& fields);

    // Tools are selected and deleted by number.
    using Tool = std::variant<std::monostate, Pen, Brush, DeviceFontPtr>;
    void keep(DWORD number, Tool tool) { tools_.insert_or_assign(number, std::move(tool)); }
    // Keeps the tool under the lowest number that is free.
    void keep(Tool tool);
    void select(const Tool& tool);
    void select(DWORD number);
    static Pen makePen(DWORD style, LONG width, COLORREF colour);
    static Pen readPen(CommandReader& fields);
    static Brush readBrush(CommandReader& fields);
    // All but the font's name, which each form stores in characters of its own.
    static LOGFONTW readFont(CommandReader& fields);

    // From narrow characters, as the selected font's character set has them.
    CString widen(std::span<const BYTE> characters) const;
    void setText(const CString& text, POINT start, DWORD options, const RECT& box,
                 std::span<const LONG> advances);
    // The source is counted from the top of the picture, or from its bottom; an empty one is all of it.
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
// What a picture of the Windows form says about its size: screen pixels, or 0 by 0.
SIZE windowsExtent(std::span<const BYTE> bits);

}  // namespace varnock
