// The maximum length of the text that a formula returns, for which records reserve memory.
#pragma once

#include <unordered_map>

#include "fields/definitions/formula_field_base.h"
#include "formula/tree/parse_node.h"
#include "formula/variables/variable.h"

namespace varnock {

class FLFormulaInterface;

// Analyses the tree of a formula. Sizes are bytes with the closing zero: 2 for an empty text, 131070 for the
// longest.
class FLStringLengthAnalyser {
public:
    // Which length to assume for the texts of fields: the longest possible one, or the usual one, such as the
    // declared length of a column.
    enum class Lengths { longest, usual };

    FLStringLengthAnalyser(FLFormulaInterface& environment, const RDFormulaFieldDefinitionBase& formula,
                           const std::vector<FLFormulaVariable*>& variables, Lengths ofFields);

    // Sets the sizes of the caller's arguments, to analyse the definition of a custom function.
    void setArguments(std::vector<DWORD> sizes) { arguments_ = std::move(sizes); }
    ErrorNumber run(const FLParseNode* tree, DWORD& size);

private:
    DWORD sizeOf(const FLParseNode* node);
    DWORD sizeOfTextual(const FLParseNode& node);
    DWORD sizeOfCall(const FLParseNode& call);
    DWORD sizeOfCustomCall(const FLParseNode& call, std::vector<DWORD> arguments);
    void assign(const FLParseNode& variable, DWORD size, bool isLiteral, bool isElement);
    DWORD* variableSize(const FLParseNode& variable);
    void forgetSharedVariables();
    void noteEarlyExit();
    DWORD fail(const FLParseNode& node, ErrorNumber error);

    FLFormulaInterface& environment_;
    const RDFormulaFieldDefinitionBase& formula_;
    const Lengths ofFields_;
    std::unordered_map<const FLFormulaVariable*, DWORD> sizes_;
    std::vector<DWORD> arguments_;
    DWORD earlyExit_ = 0;
    int loops_ = 0;
    int branches_ = 0;
    // The number of calls of custom functions that were analysed. It is limited, because functions that call
    // each other could lead to far too many.
    int ownCalls_ = 0;
    int* calls_ = &ownCalls_;
    ErrorNumber error_;
};

}  // namespace varnock
