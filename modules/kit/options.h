// A job's own copy of its block of options.
#pragma once

#include <span>
#include <vector>

#include "kit/failure.h"

namespace varnock::kit {

// A format's options: a block that begins with its size. The encoded form, which can be stored, has 8 zero
// bytes before the block and the texts after it.
class Options {
public:
    // For a format without options.
    Options() = default;
    // `given` is a block, an encoded block or null. Members that it lacks are taken from `usual`. Null texts
    // become empty.
    template <class Block, class... Text>
    Options(const void* given, const Block& usual, Text Block::*... texts)
        : Options(given, &usual, sizeof usual, {offsetIn(usual, usual.*texts)...}) {}

    template <class Block>
    const Block& as() const noexcept {
        return *reinterpret_cast<const Block*>(block_.data());
    }

    // Returns the encoded options, which are valid as long as this object.
    void encode(void*& bytes, std::uint16_t& length);
    // Returns a block that the caller frees with `std::free`; null without options.
    void* decode() const;

private:
    Options(const void* given, const void* usual, std::size_t size, std::vector<std::size_t> textOffsets);
    static std::size_t offsetIn(const auto& block, const ExportText& member) {
        return static_cast<std::size_t>(reinterpret_cast<const char*>(&member) -
                                        reinterpret_cast<const char*>(&block));
    }
    // Returns `start` zero bytes, then the block, then its texts. The block's pointers to them are null:
    // whoever reads the bytes finds the texts by their order.
    std::vector<char> flatten(std::size_t start) const;

    std::vector<char> block_;
    std::vector<std::size_t> textOffsets_;
    std::vector<CString> texts_;
    std::vector<char> encoded_;
};

}  // namespace varnock::kit
