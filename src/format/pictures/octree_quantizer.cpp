#include "format/pictures/octree_quantizer.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "platform/drawing/packed_bitmap.h"

namespace varnock {

namespace {

// Screens with 256 colours reserve 20 of them for themselves.
constexpr std::size_t paletteColours = 236;
constexpr int paletteColourBits = 6;

// Returns one channel of the colour: 0 is blue, 1 is green, 2 is red.
constexpr LONG channelOf(DWORD colour, std::size_t channel) {
    return static_cast<LONG>(colour >> 8 * channel & 0xFF);
}

// Finds the nearest entry of a colour table. A photograph has thousands of colours, so the loops are simple
// enough to become vector instructions.
class ColourFinder {
public:
    explicit ColourFinder(const std::vector<DWORD>& table) {
        constexpr float beyondAll = 1000;
        for (std::size_t channel = 0; channel < 3; ++channel) {
            channels_[channel].fill(beyondAll);
            for (std::size_t i = 0; i < table.size(); ++i)
                channels_[channel][i] = static_cast<float>(channelOf(table[i], channel));
        }
    }

    // Returns the index of the nearest entry, or of the first one if several are equally near.
    BYTE operator()(DWORD colour) const {
        const auto blue = static_cast<float>(channelOf(colour, 0)),
                   green = static_cast<float>(channelOf(colour, 1)),
                   red = static_cast<float>(channelOf(colour, 2));
        std::array<int, 256> ranks;
        for (int i = 0; i < 256; ++i) {
            const auto at = static_cast<std::size_t>(i);
            const float b = channels_[0][at] - blue, g = channels_[1][at] - green, r = channels_[2][at] - red;
            ranks[at] = static_cast<int>(b * b + g * g + r * r) * 256 + i;
        }
        int least = ranks[0];
        for (const int rank : ranks) least = std::min(least, rank);
        return static_cast<BYTE>(least & 0xFF);
    }

private:
    std::array<std::array<float, 256>, 3> channels_;
};

}  // namespace

OctreeQuantizer::OctreeQuantizer(std::size_t maximumColours, int colourBits)
    : maximumColours_(std::max<std::size_t>(maximumColours, 1)), colourBits_(std::clamp(colourBits, 1, 8)) {
    createNode(0);
}

DWORD OctreeQuantizer::createNode(int level) {
    const auto index = static_cast<DWORD>(nodes_.size());
    nodes_.push_back({.isLeaf = level == colourBits_});
    if (level == colourBits_) {
        ++leafCount_;
    } else {
        reducible_[static_cast<std::size_t>(level)].push_back(index);
    }
    return index;
}

void OctreeQuantizer::processImage(const Bitmap& bitmap) {
    for (LONG y = 0; y < bitmap.height(); y += 3) {
        for (LONG x = y / 3 % 3; x < bitmap.width(); x += 3) addColour(bitmap.row(y)[x]);
    }
}

void OctreeQuantizer::addColour(DWORD colour) {
    DWORD index = 0;
    for (int level = 0; !nodes_[index].isLeaf; ++level) {
        std::size_t child = 0;
        for (std::size_t channel = 0; channel < 3; ++channel) {
            child |= static_cast<std::size_t>(channelOf(colour, channel) >> (7 - level) & 1) << channel;
        }
        if (nodes_[index].children[child] == 0) {
            const DWORD made = createNode(level + 1);
            nodes_[index].children[child] = made;
        }
        index = nodes_[index].children[child];
    }
    Node& leaf = nodes_[index];
    ++leaf.pixelCount;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        leaf.sums[channel] += static_cast<std::uint64_t>(channelOf(colour, channel));
    }
    while (leafCount_ > maximumColours_) reduce();
}

// Replaces the children of the deepest node by the node itself.
void OctreeQuantizer::reduce() {
    const auto deepest = std::find_if(reducible_.rbegin(), reducible_.rend(),
                                      [](const auto& nodes) { return !nodes.empty(); });
    Node& node = nodes_[deepest->back()];
    deepest->pop_back();
    for (DWORD& child : node.children) {
        if (child == 0) continue;
        const Node& merged = nodes_[std::exchange(child, 0)];
        node.pixelCount += merged.pixelCount;
        for (std::size_t channel = 0; channel < 3; ++channel) node.sums[channel] += merged.sums[channel];
        --leafCount_;
    }
    node.isLeaf = true;
    ++leafCount_;
}

std::vector<DWORD> OctreeQuantizer::getColorTable() const {
    std::vector<DWORD> table;
    collect(nodes_.front(), table);
    return table;
}

void OctreeQuantizer::collect(const Node& node, std::vector<DWORD>& table) const {
    if (!node.isLeaf) {
        for (const DWORD child : node.children) {
            if (child != 0) collect(nodes_[child], table);
        }
        return;
    }
    DWORD colour = 0;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        colour |= static_cast<DWORD>(node.sums[channel] / node.pixelCount) << 8 * channel;
    }
    table.push_back(colour);
}

GlobalBlockPtr reduceTo8Bit(const Bitmap& bitmap) {
    OctreeQuantizer quantizer(paletteColours, paletteColourBits);
    quantizer.processImage(bitmap);
    // Colours that agree in these bits get the same entry, because the tree doesn't distinguish them.
    constexpr DWORD tellingBits = 0xFCFCFC;
    std::vector<DWORD> table = quantizer.getColorTable();
    // Makes near-white entries white, so that the smoothed edges of a drawing don't tint the paper around it.
    std::ranges::replace_if(
        table, [](DWORD colour) { return (colour & tellingBits) == tellingBits; }, 0xFFFFFFu);

    const auto rowBytes = static_cast<std::size_t>(bitmap.width() + 3) / 4 * 4;
    const auto colours = static_cast<DWORD>(table.size());
    const BITMAPINFOHEADER header{
        .biWidth = bitmap.width(),
        .biHeight = bitmap.height(),
        .biBitCount = 8,
        .biSizeImage = static_cast<DWORD>(rowBytes * static_cast<std::size_t>(bitmap.height())),
        .biClrUsed = colours,
        .biClrImportant = colours};
    const std::size_t tableBytes = colours * sizeof(DWORD);
    GlobalBlockPtr packed = GlobalBlock::allocate(sizeof(header) + tableBytes + header.biSizeImage);
    if (!packed) return nullptr;
    std::memcpy(packed->data(), &header, sizeof(header));
    std::memcpy(packed->data() + sizeof(header), table.data(), tableBytes);

    const ColourFinder nearestEntry(table);
    std::unordered_map<DWORD, BYTE> entries;
    BYTE* row = packed->data() + sizeof(header) + tableBytes;
    for (LONG y = bitmap.height(); y-- > 0; row += rowBytes) {
        for (LONG x = 0; x < bitmap.width(); ++x) {
            const DWORD colour = bitmap.row(y)[x];
            const auto [entry, isNew] = entries.try_emplace(colour & tellingBits);
            if (isNew) entry->second = nearestEntry(colour);
            row[x] = entry->second;
        }
    }
    return packed;
}

}  // namespace varnock
