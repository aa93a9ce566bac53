// The lexer, which turns formula text into tokens, one at a time. The parsers derive from it.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>

#include "formula/lexer/text_reader.h"
#include "formula/lexer/tokens.h"
#include "formula/lexer/word_table.h"

namespace varnock {

class FLFormulaInterface;
class RDFormulaFieldDefinitionBase;

// The variables that a formula has declared so far. A variable is known until the end of the formula, even if
// its declaration is nested.
class DeclaredVariables {
public:
    struct Variable {
        FLType::Code type;
        FLScope scope;
    };

    const Variable* find(TextView name) const;
    // Adds a variable unless the name is already declared.
    void add(TextView name, FLType::Code type, FLScope scope);
    void setType(TextView name, FLType::Code type);
    void remove(TextView name);
    void clear() { variables_.clear(); }

private:
    std::unordered_map<std::u16string, Variable> variables_;
};

class FLLexer : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLLexer)

    static constexpr LONG maxNameLength = 254;

    explicit FLLexer(FLFormulaInterface& environment) : environment_(environment) {}

    // Reads the next token into `token_`. This and the next four functions read the Varnock syntax;
    // `FLBasicSyntaxParser` overrides them.
    virtual void nextToken();
    virtual void skipBlanks();
    virtual void skipToLineEnd();
    // Return true and fill the token if the name is a keyword or a function.
    virtual bool lookupKeyword(TextView name);
    virtual bool lookupFunctionName(TextView name);

protected:
    // Begins to read a text, and reads its first token. `formula` is the formula with this text, if any.
    void begin(const CString& text, const RDFormulaFieldDefinitionBase* formula);
    void advance();
    bool isNameToken() const noexcept {
        return token_.kind == FLNodeKind::name || token_.kind == FLNodeKind::functionName;
    }
    bool is(FLNodeKind kind) const noexcept { return token_.kind == kind; }
    bool atEnd() const noexcept { return is(FLNodeKind::endOfText); }
    // Reports an error at the current token, unless the parse has already failed. Always returns false.
    bool reportError(ErrorNumber error, const CString& text = {});
    // Reports an error because text remains after the end of the formula.
    bool reportRemainingText();

    void startToken();
    void endToken(FLNodeKind kind);
    // Ends the token after the current character.
    void endTokenAfter(FLNodeKind kind);
    void readComparison();
    void readString();
    void readDateTime();
    void readField();
    void readNumber();
    void readName();
    static bool setFunction(const WordTable& table, TextView name, FLToken& token);
    static bool setKeyword(const WordTable& table, TextView name, FLToken& token);

    FLFormulaInterface& environment_;
    const RDFormulaFieldDefinitionBase* formula_ = nullptr;
    std::optional<FLTextReader> reader_;
    FLToken token_;
    DeclaredVariables variables_;
    ErrorNumber firstError_;
    LONG hiddenNames_ = 0;

    char16_t current_ = 0;
    char16_t lookahead_ = 0;
    LONG position_ = 0;      // position of `current_`
    LONG nextPosition_ = 0;  // position of `lookahead_`
    LONG readerPosition_ = 0;
    bool endReached_ = false;

private:
    bool failLiteral(ErrorNumber error);
    // Collects characters in `buffer_` up to the closing `quote`. Two quotes in a row stand for one.
    bool collectQuoted(char16_t quote, LONG longest, ErrorNumber tooLong);
    void classifyName(TextView name);

    std::u16string buffer_;
};

}  // namespace varnock
