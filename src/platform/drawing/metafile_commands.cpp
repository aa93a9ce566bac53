#include "platform/drawing/metafile_commands.h"

#include <algorithm>

namespace varnock {

RECT CommandReader::boxAt(POINT corner, SIZE size) {
    const auto end = [](LONG from, LONG length) {
        return static_cast<LONG>(
            std::clamp<std::int64_t>(std::int64_t{from} + length, -0x7FFFFFFF, 0x7FFFFFFF));
    };
    return {corner.x, corner.y, end(corner.x, size.cx), end(corner.y, size.cy)};
}

std::optional<StoredCommand> takeCommand(std::span<const BYTE>& rest, Metafile::Form form) {
    // A command of the Windows form begins with a length in words and a 16-bit number, one of the enhanced
    // form with a 32-bit number and a length in bytes.
    const bool isWindows = form == Metafile::Form::windows;
    const std::size_t head = isWindows ? 6 : 8;
    if (rest.size() < head) return {};
    const DWORD first = loadLittle<DWORD>(rest.data());
    StoredCommand command{isWindows ? loadLittle<WORD>(rest.data() + 4) : first, {}};
    const std::size_t size = isWindows ? std::size_t{first} * 2 : loadLittle<DWORD>(rest.data() + 4);
    if (size >= head && size <= rest.size()) {
        command.fields.emplace(rest.first(size), head, form);
        rest = rest.subspan(size);
    }
    return command;
}

}  // namespace varnock
