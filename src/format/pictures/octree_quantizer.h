// Reduces the colours of a picture to a few that represent them all.
#pragma once

#include <array>
#include <vector>

#include "platform/drawing/bitmap.h"

namespace varnock {

// A palette with a limited number of colours that represent all the colours added. Colours are in the form of
// `Bitmap` pixels.
class OctreeQuantizer {
public:
    // Treats colours as equal if the first `colourBits` bits (at most 8) of each channel agree.
    OctreeQuantizer(std::size_t maximumColours, int colourBits);

    // Adds the colour of every third pixel in every third row.
    void processImage(const Bitmap& bitmap);
    void addColour(DWORD colour);
    std::vector<DWORD> getColorTable() const;

private:
    struct Node {
        bool isLeaf = false;
        std::uint64_t pixelCount = 0;
        std::array<std::uint64_t, 3> sums{};
        std::array<DWORD, 8> children{};  // 0 means none, because the root isn't a child
    };

    DWORD createNode(int level);
    void reduce();
    void collect(const Node& node, std::vector<DWORD>& table) const;

    std::size_t maximumColours_;
    int colourBits_;
    std::vector<Node> nodes_;
    // For each level, the nodes that have children.
    std::array<std::vector<DWORD>, 8> reducible_;
    std::size_t leafCount_ = 0;
};

// Returns a packed bitmap with 8 bits per pixel and at most 236 colours; null if memory is exhausted.
GlobalBlockPtr reduceTo8Bit(const Bitmap& bitmap);

}  // namespace varnock
