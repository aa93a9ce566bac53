// Finds a few colours that stand for all those of a picture.
#pragma once

#include <array>
#include <vector>

#include "platform/drawing/bitmap.h"

namespace varnock {

// Colours are those of a Bitmap's pixels.
class OctreeQuantizer {
public:
    // Colours that agree in so many leading bits of each channel, up to 8, count as one.
    OctreeQuantizer(std::size_t maximumColours, int colourBits);

    // Every third pixel of every third row.
    void processImage(const Bitmap& bitmap);
    void addColour(DWORD colour);
    std::vector<DWORD> getColorTable() const;

private:
    struct Node {
        bool isLeaf = false;
        std::uint64_t pixelCount = 0;
        std::array<std::uint64_t, 3> sums{};
        std::array<DWORD, 8> children{};  // 0, the root, is nobody's child
    };

    DWORD createNode(int level);
    void reduce();
    void collect(const Node& node, std::vector<DWORD>& table) const;

    std::size_t maximumColours_;
    int colourBits_;
    std::vector<Node> nodes_;
    // By level, those that have children.
    std::array<std::vector<DWORD>, 8> reducible_;
    std::size_t leafCount_ = 0;
};

// As a packed bitmap of 8 bits a pixel and at most 236 colours; none when memory is exhausted.
GlobalBlockPtr reduceTo8Bit(const Bitmap& bitmap);

}  // namespace varnock
