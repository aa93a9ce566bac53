// What the parsers of both syntaxes share: expressions, lists, subscripts and the shapes of statements.
#pragma once

#include "formula/errors/formula_error.h"
#include "formula/lexer/lexer.h"

namespace varnock {

// Each parse operation answers false after an error was reported. A successful one may leave the result empty
// when nothing was there to parse.
class FLSyntaxParser : public FLLexer {
    VARNOCK_RUNTIME_CLASS(FLSyntaxParser)

    using Node = FLParseNode::Ptr;

    using FLLexer::FLLexer;

    // The tree of the formula, empty for an empty text. Answers the first error, which is then the thread's
    // last one.
    virtual ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) = 0;

protected:
    virtual bool parseStatements(Node& result, bool singleLine) = 0;
    virtual bool parseStatement(Node& result) = 0;
    virtual bool parseCustomFunction(Node& result) = 0;
    // `optional` stays once a parameter was.
    virtual bool parseParameter(Node& result, bool& optional) = 0;
    virtual bool parseExit(Node& result) = 0;
    virtual bool parseWhile(Node& result) = 0;
    virtual bool parseFor(Node& result) = 0;
    virtual bool parsePostfix(Node& result) = 0;
    virtual bool parsePrimary(Node& result) = 0;
    virtual bool parseDeclaration(Node& result) = 0;

    bool parseParameters(Node& result);
    bool parseOptionLoop(Node& result, const char16_t* loopWord);

    bool parseExpression(Node& result) { return parseBinary(lowestLevel, result); }
    // The levels of "+" and below, where "to" ends the expression.
    bool parseBound(Node& result) { return parseBinary(additiveLevel, result); }
    bool parseList(Node& result);
    // An operand that must be there.
    bool requireExpression(Node& result);
    bool requireBound(Node& result);
    bool requireStatement(Node& result);
    bool requireList(Node& result);

    // Takes a token that must stand here.
    bool expect(FLNodeKind kind, ErrorNumber error, const char16_t* word = nullptr);
    bool expectKeyword(FLNodeKind kind, const char16_t* word) {
        return expect(kind, formulaErrors::keywordMissing, word);
    }

    bool parseSubscripts(Node& result, FLNodeKind open, FLNodeKind close, ErrorNumber closeMissing);
    bool parseCall(Node& result);
    bool takeLiteral(Node& result);

    bool isInCustomFunction() const;
    // A type word, "range" behind it, and in the first syntax "array"; `none` and an error when there is
    // none.
    bool parseType(FLType::Code& type, const char16_t* example);
    // Declares the name that the token gives, and takes it.
    Node declareVariable(FLType::Code type, FLScope scope, LONG start);

    // The hidden variable that a select statement keeps its value in.
    CString declareHiddenVariable();
    // "value in [labels]"; the first case also stores the selected value.
    Node caseCondition(const CString& variable, LONG selectStart, LONG selectEnd, Node selected, Node labels);
    // The counter's assignment, the upper bound and the step, as a loop node keeps them.
    static Node forHeader(Node counter, Node first, Node last, Node step);
    static Node trueConstant(LONG at);

    // One condition of an if or select statement with its branch.
    struct Branch {
        LONG start;
        Node condition;
        LONG branchStart;
        Node statement;
    };
    // if c1 then s1 else if c2 then s2 ... else `otherwise`; all of it ends at `end`.
    bool buildChain(Node& result, std::vector<Branch> branches, Node otherwise, LONG end);

    // False, with an error, when the tree grows too high to be walked.
    bool build(Node& result, FLNodeKind kind, Node left, Node right, LONG start, LONG end);

    // Counts how deep texts nest, for as long as it stands.
    class Nesting {
    public:
        explicit Nesting(FLSyntaxParser& parser) : parser_(parser), allowed_(++parser.depth_ <= maxNesting) {
            if (!allowed_) parser.reportError(formulaErrors::tooComplex);
        }
        ~Nesting() { --parser_.depth_; }
        Nesting(const Nesting&) = delete;
        Nesting& operator=(const Nesting&) = delete;
        explicit operator bool() const noexcept { return allowed_; }

    private:
        FLSyntaxParser& parser_;
        bool allowed_;
    };

private:
    static constexpr int maxNesting = 400;
    static constexpr LONG maxHeight = 3000;
    static constexpr int lowestLevel = 1;
    static constexpr int additiveLevel = 10;

    bool parseBinary(int lowest, Node& result);
    bool parsePrefix(Node& result);
    bool parsePower(Node& result);
    FLNodeKind prefixOperator();

    int depth_ = 0;
};

}  // namespace varnock
