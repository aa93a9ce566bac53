// A writer that appends instructions with their operands, references and jumps.
#pragma once

#include <memory>
#include <unordered_map>

#include "formula/code/code.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLCodeWriter {
public:
    std::size_t position() const noexcept { return code_.instructions.size(); }
    std::shared_ptr<const FLCode> finish() { return std::make_shared<const FLCode>(std::move(code_)); }

    void write(FLOpcode code, const FLParseNode& node, std::size_t operand = 0, std::size_t count = 0,
               std::size_t extra = 0) {
        const FLValue::Source source{node.start, node.end};
        code_.instructions.push_back({code, source, static_cast<DWORD>(operand), static_cast<DWORD>(count),
                                      static_cast<DWORD>(extra)});
    }
    void writeConstant(FLValue value, const FLParseNode& node) {
        write(FLOpcode::PushConstant, node, code_.constants.size());
        code_.constants.push_back(std::move(value));
    }
    DWORD referenceTo(const CZObject* object) {
        const auto [found, isNew] =
            referenceIndex_.try_emplace(object, static_cast<DWORD>(code_.references.size()));
        if (isNew) code_.references.push_back(const_cast<CZObject*>(object));
        return found->second;
    }
    void addParameter(DWORD reference) { code_.parameters.push_back(reference); }

    // Writes a jump and returns its index. `land` fills in the target later.
    std::size_t jump(FLOpcode code, const FLParseNode& node) {
        write(code, node);
        return position() - 1;
    }
    void land(std::size_t jump) { code_.instructions[jump].operand = static_cast<DWORD>(position()); }
    void land(const std::vector<std::size_t>& jumps) {
        for (const std::size_t one : jumps) land(one);
    }

private:
    FLCode code_;
    std::unordered_map<const CZObject*, DWORD> referenceIndex_;
};

}  // namespace varnock
