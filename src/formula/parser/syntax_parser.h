// The base of the parsers for both syntaxes: expressions, lists, subscripts and the structure of statements.
#pragma once

#include <span>

#include "formula/errors/formula_error.h"
#include "formula/lexer/lexer.h"
#include "platform/threads/stack_room.h"

namespace varnock {

// The tokens and errors in which the two syntaxes differ.
struct FLSpelling {
    FLNodeKind separator;  // between statements: `;` or, in the Basic syntax, `:` or a line end
    FLNodeKind assignment;
    ErrorNumber assignmentMissing;
    FLNodeKind openSubscript;
    ErrorNumber openSubscriptMissing;
    FLNodeKind closeSubscript;
    ErrorNumber closeSubscriptMissing;
    bool capitalizesKeywords;
    const char16_t* typeExample;
};

// The base class of both parsers. Each parse function returns false after it has reported an error. After a
// success, the result may be null, because there was nothing to parse.
class FLSyntaxParser : public FLLexer {
    VARNOCK_RUNTIME_CLASS(FLSyntaxParser)

    using Node = FLParseNode::Ptr;

    FLSyntaxParser(FLFormulaInterface& environment, const FLSpelling& spelling)
        : FLLexer(environment), spelling_(spelling) {}

    // Parses a formula into a tree, which is null for an empty text. Returns the first error, which is then
    // the thread's current error.
    virtual ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) = 0;

protected:
    virtual bool parseStatement(Node& result) = 0;
    virtual bool parsePrimary(Node& result) = 0;
    // Parses the declaration of a parameter, without "optional" and the default value.
    virtual bool parseParameter(Node& result) = 0;

    // Ends a parse and returns its first error. If `parsed` is true, reports an error for any text that
    // remains.
    ErrorNumber finish(bool parsed);
    // Parses a formula that isn't a custom function: `option loop`, if present, and its statements.
    bool parseBody(Node& result);
    bool parseStatements(Node& result, bool singleLine = false);
    // Appends a statement to those before it. Either may be null.
    bool addStatement(Node& result, Node next);
    bool parseParameters(Node& result);
    bool parseOptionLoop(Node& result);
    // Parses the counter, the bounds and the step of a `for` loop into a list.
    bool parseForHeader(Node& result);
    // A word that may follow "exit", such as "for".
    struct Exit {
        FLNodeKind word;
        FLNodeKind exit;
        const char16_t* spelling;
    };
    // If none of the words in `exits` follows, reports that the first one is missing.
    bool parseExit(Node& result, std::initializer_list<Exit> exits);
    // Skips "redim" and, if present, "preserve".
    FLNodeKind takeRedim();
    // Parses a variable in a "redim" statement and its new size.
    bool parseRedimItem(Node& result, FLNodeKind kind, LONG start);
    // Checks that the current token can be the name of a new variable. Reports `redeclared` if a variable has
    // this name.
    bool requireNewName(ErrorNumber redeclared);

    bool parseExpression(Node& result) { return parseBinary(lowestLevel, result); }
    // Parses a bound of a range, which ends before "to" and other operators that bind less tightly than "+".
    bool parseBound(Node& result) { return parseBinary(additiveLevel, result); }
    bool parseList(Node& result);
    // Parse an expression, a bound, a statement or a list, and report an error if there is none.
    bool requireExpression(Node& result);
    bool requireBound(Node& result);
    bool requireStatement(Node& result);
    bool requireList(Node& result);

    // Skips a token of this kind, or reports the error if the current token is of another kind.
    bool expect(FLNodeKind kind, ErrorNumber error, const char16_t* word = nullptr);
    // Skips a keyword, or reports that it is missing. `word` is the keyword in lower case.
    bool expectKeyword(FLNodeKind kind, const char16_t* word) {
        return is(kind) ? expect(kind, formulaErrors::keywordMissing) : reportMissingKeyword(word);
    }
    bool reportMissingKeyword(const char16_t* word);
    // Parses the assignment operator and the value after it.
    bool parseAssignedValue(Node& result);

    // Parses a subscript with its brackets. Sets `end` to the end of the closing bracket.
    bool parseIndex(Node& index, LONG& end);
    bool parseCall(Node& result);
    bool takeLiteral(Node& result);

    bool isInCustomFunction() const;
    // Parses the name of a type, which may have "range" after it and, in the Varnock syntax, "array". Reports
    // an error if there is none.
    bool parseType(FLType::Code& type);
    // Declares a variable with the name in the current token, and skips the token.
    Node declareVariable(FLType::Code type, FLScope scope, LONG start);

    static Node trueConstant(LONG at);

    // One condition of an if or select statement with its branch.
    struct Branch {
        LONG start;
        Node condition;
        LONG branchStart;
        Node statement;
    };
    // Builds the tree for "if c1 then s1 else if c2 then s2 ... else `otherwise`", which ends at `end`.
    bool buildChain(Node& result, std::vector<Branch> branches, Node otherwise, LONG end);

    // A select statement while it is parsed. A hidden variable stores the selected value for the later cases.
    struct Selection {
        LONG start;
        LONG wordEnd;
        CString variable;
        Node value;
        std::vector<Branch> branches;
        Node otherwise;
    };
    // Skips the word "select".
    Selection beginSelect();
    // Parses the labels after "case" into the condition of a new branch.
    bool parseCaseLabels(Selection& selection, LONG caseStart);
    // Builds the tree of a select statement, which ends at `end`.
    bool buildSelect(Node& result, Selection selection, LONG end);

    // Makes a node. Reports an error if the tree becomes too high for recursion.
    bool build(Node& result, FLNodeKind kind, Node left, Node right, LONG start, LONG end);

    // A guard against too deep recursion in the parsers. Converts to false, after it has reported an error,
    // if the text is nested too deeply.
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
