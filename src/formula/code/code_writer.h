// Writes instructions one behind the other, with their operands, references and jumps.
#pragma once

#include <cstring>
#include <memory>
#include <unordered_map>

#include "formula/code/byte_code.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLCodeWriter {
public:
    std::size_t position() const noexcept { return bytes_.size(); }
    std::shared_ptr<const FLCode> finish() {
        return std::make_shared<const FLCode>(std::move(bytes_), std::move(references_));
    }

    template <class T>
    void append(T value) {
        const std::size_t size = bytes_.size();
        bytes_.resize(size + sizeof(T));
        std::memcpy(bytes_.data() + size, &value, sizeof(T));
    }
    void write(FLOpcode code, LONG start, LONG end) {
        append(static_cast<BYTE>(code));
        append(start);
        append(end);
    }
    void write(FLOpcode code, const FLParseNode& node) { write(code, node.start, node.end); }
    void writeBoolean(bool value, const FLParseNode& node) {
        write(FLOpcode::PushBoolean, node);
        append(BYTE{value});
    }
    void appendScalar(const FLValue& value) {
        switch (value.kind()) {
            case FLValueKind::number:
            case FLValueKind::currency:
                return append(value.engineNumber());
            case FLValueKind::integer:
                return append(value.integerValue());
            case FLValueKind::date:
                return append(value.day());
            case FLValueKind::time:
                return append(value.seconds());
            case FLValueKind::dateTime:
                append(value.day());
                return append(value.seconds());
            default:
                for (const char16_t unit : value.text().view()) append(unit);
                return append(char16_t{0});
        }
    }
    void appendReference(const CZObject* object) {
        const auto [found, isNew] =
            referenceIndex_.try_emplace(object, static_cast<DWORD>(references_.size()));
        if (isNew) references_.push_back(const_cast<CZObject*>(object));
        append(found->second);
    }

    // A jump whose target is filled in later, by `land`; answers the place of the target.
    std::size_t jump(FLOpcode code, const FLParseNode& node) {
        jumpBack(code, node, 0);
        return bytes_.size() - sizeof(DWORD);
    }
    void jumpBack(FLOpcode code, const FLParseNode& node, std::size_t target) {
        write(code, node);
        append(static_cast<DWORD>(target));
    }
    void land(std::size_t place) {
        const auto target = static_cast<DWORD>(bytes_.size());
        std::memcpy(bytes_.data() + place, &target, sizeof(target));
    }
    void land(const std::vector<std::size_t>& places) {
        for (const std::size_t place : places) land(place);
    }

private:
    std::vector<BYTE> bytes_;
    std::vector<CZObject*> references_;
    std::unordered_map<const CZObject*, DWORD> referenceIndex_;
};

}  // namespace varnock
