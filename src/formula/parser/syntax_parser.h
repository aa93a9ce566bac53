// What the parsers of both syntaxes share: expressions, lists, subscripts and the shapes of statements.
#pragma once

#include <span>

#include "formula/errors/formula_error.h"
#include "formula/lexer/lexer.h"
#include "platform/threads/stack_room.h"

namespace varnock {

// Where the syntaxes write the same thing differently.
struct FLSpelling {
    FLNodeKind separator;  // of statements; a line end is one too where it is a token
    FLNodeKind assignment;
    ErrorNumber assignmentMissing;
    FLNodeKind openSubscript;
    ErrorNumber openSubscriptMissing;
    FLNodeKind closeSubscript;
    ErrorNumber closeSubscriptMissing;
    bool capitalizesKeywords;
    const char16_t* typeExample;
};

// Each parse operation answers false after an error was reported. A successful one may leave the result empty
// when nothing was there to parse.
class FLSyntaxParser : public FLLexer {
    VARNOCK_RUNTIME_CLASS(FLSyntaxParser)

    using Node = FLParseNode::Ptr;

    FLSyntaxParser(FLFormulaInterface& environment, const FLSpelling& spelling)
        : FLLexer(environment), spelling_(spelling) {}

    // The tree of the formula, empty for an empty text. Answers the first error, which is then the thread's
    // last one.
    virtual ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) = 0;

protected:
    virtual bool parseStatement(Node& result) = 0;
    virtual bool parsePrimary(Node& result) = 0;
    // The declaration of a parameter, without "optional" and its default value.
    virtual bool parseParameter(Node& result) = 0;

    // Ends a parse whose text was understood or not: nothing may follow.
    ErrorNumber finish(bool parsed);
    // The option and the statements of a formula that is no function.
    bool parseBody(Node& result);
    bool parseStatements(Node& result, bool singleLine = false);
    // Chains a statement to those before it; either may be empty.
    bool addStatement(Node& result, Node next);
    bool parseParameters(Node& result);
    bool parseOptionLoop(Node& result);
    // The counter, its bounds and the step, as a loop node keeps them.
    bool parseForHeader(Node& result);
    // A word that may follow "exit". Where none does, the error names the first of `exits`.
    struct Exit {
        FLNodeKind word;
        FLNodeKind exit;
        const char16_t* spelling;
    };
    bool parseExit(Node& result, std::initializer_list<Exit> exits);
    // "redim" and "preserve".
    FLNodeKind takeRedim();
    // A variable with its new size.
    bool parseRedimItem(Node& result, FLNodeKind kind, LONG start);
    // The name that a declaration gives; `redeclared` tells that it is taken.
    bool requireNewName(ErrorNumber redeclared);

    bool parseExpression(Node& result) { return parseBinary(lowestLevel, result); }
    // A bound of a range: "to" ends it, like all that binds less tightly than "+".
    bool parseBound(Node& result) { return parseBinary(additiveLevel, result); }
    bool parseList(Node& result);
    // An operand that must be there.
    bool requireExpression(Node& result);
    bool requireBound(Node& result);
    bool requireStatement(Node& result);
    bool requireList(Node& result);

    // Takes a token that must stand here.
    bool expect(FLNodeKind kind, ErrorNumber error, const char16_t* word = nullptr);
    // The word is given in lower case.
    bool expectKeyword(FLNodeKind kind, const char16_t* word) {
        return is(kind) ? expect(kind, formulaErrors::keywordMissing) : reportMissingKeyword(word);
    }
    bool reportMissingKeyword(const char16_t* word);
    // The sign of an assignment and the value behind it.
    bool parseAssignedValue(Node& result);

    // A subscript with its brackets; `end` is where it ends.
    bool parseIndex(Node& index, LONG& end);
    bool parseCall(Node& result);
    bool takeLiteral(Node& result);

    bool isInCustomFunction() const;
    // A type word, "range" behind it, and in the first syntax "array"; `none` and an error when there is
    // none.
    bool parseType(FLType::Code& type);
    // Declares the name that the token gives, and takes it.
    Node declareVariable(FLType::Code type, FLScope scope, LONG start);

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

    // A select statement while it is read. A hidden variable keeps the selected value for the later cases.
    struct Selection {
        LONG start;
        LONG wordEnd;
        CString variable;
        Node value;
        std::vector<Branch> branches;
        Node otherwise;
    };
    // Takes the word "select".
    Selection beginSelect();
    // The labels behind "case", the condition of a new branch.
    bool parseCaseLabels(Selection& selection, LONG caseStart);
    // The nodes of the branches end where the last branch does, the whole statement at `end`.
    bool buildSelect(Node& result, Selection selection, LONG end);

    // False, with an error, when the tree grows too high to be walked.
    bool build(Node& result, FLNodeKind kind, Node left, Node right, LONG start, LONG end);

    // Counts how deep texts nest, for as long as it stands.
    class Nesting {
    public:
        explicit Nesting(FLSyntaxParser& parser)
            : parser_(parser), allowed_(++parser.depth_ <= maxNesting && hasStackRoom()) {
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
    bool buildRun(Node& result, FLNodeKind kind, std::span<Node> operands);
    bool parsePostfix(Node& result);
    bool parsePrefix(Node& result);
    bool parsePower(Node& result);
    FLNodeKind prefixOperator();

    const FLSpelling& spelling_;
    int depth_ = 0;
};

}  // namespace varnock
