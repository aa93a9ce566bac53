#include "kit/options.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace varnock::kit {

namespace {

constexpr std::size_t encodedHeadSize = 8;

}  // namespace

Options::Options(const void* given, const void* usual, std::size_t size, std::vector<std::size_t> textOffsets)
    : block_(static_cast<const char*>(usual), static_cast<const char*>(usual) + size),
      textOffsets_(std::move(textOffsets)) {
    const auto* bytes = static_cast<const char*>(given);
    const std::size_t givenSize = given ? *static_cast<const std::uint16_t*>(given) : 0;
    const bool isEncoded = given && givenSize == 0;
    if (given)
        std::memcpy(block_.data(), bytes + (isEncoded ? encodedHeadSize : 0),
                    isEncoded ? size : std::min(givenSize, size));
    const auto ownSize = static_cast<std::uint16_t>(size);
    std::memcpy(block_.data(), &ownSize, sizeof ownSize);

    ExportText next = isEncoded ? reinterpret_cast<ExportText>(bytes + encodedHeadSize + size) : nullptr;
    for (const std::size_t offset : textOffsets_) {
        ExportText text = next;
        if (!isEncoded) std::memcpy(&text, &block_[offset], sizeof text);
        const CString& copy = texts_.emplace_back(text);
        if (isEncoded) next += copy.length() + 1;
        text = copy.c_str();
        std::memcpy(&block_[offset], &text, sizeof text);
    }
}

std::vector<char> Options::flatten(std::size_t start) const {
    std::vector<char> bytes(start);
    bytes.insert(bytes.end(), block_.begin(), block_.end());
    for (const CString& text : texts_) {
        const auto* units = reinterpret_cast<const char*>(text.c_str());
        bytes.insert(bytes.end(), units, units + (text.length() + 1) * sizeof(char16_t));
    }
    for (const std::size_t offset : textOffsets_) std::memset(&bytes[start + offset], 0, sizeof(ExportText));
    return bytes;
}

void Options::encode(void*& bytes, std::uint16_t& length) {
    if (!block_.empty()) encoded_ = flatten(encodedHeadSize);
    if (encoded_.size() > 0xFFFF) throw Failure{exportMessage, u"The export options are too long."};
    bytes = encoded_.empty() ? nullptr : encoded_.data();
    length = static_cast<std::uint16_t>(encoded_.size());
}

void* Options::decode() const {
    if (block_.empty()) return nullptr;
    const std::vector<char> bytes = flatten(0);
    auto* copy = static_cast<char*>(std::malloc(bytes.size()));
    if (!copy) throw std::bad_alloc();
    std::memcpy(copy, bytes.data(), bytes.size());
    auto text = reinterpret_cast<ExportText>(copy + block_.size());
    for (std::size_t i = 0; i < texts_.size(); text += texts_[i++].length() + 1) {
        std::memcpy(copy + textOffsets_[i], &text, sizeof text);
    }
    return copy;
}

}  // namespace varnock::kit
