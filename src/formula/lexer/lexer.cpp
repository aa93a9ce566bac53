/*
 * Cuts the text of a formula into tokens, and keeps the variables that a formula declares under
 * their folded names. begin resets the state and reads the first token; each call of nextToken
 * then replaces token_. Characters pass through a window of two, current_ and lookahead_, which
 * advance moves on. The first character of a token selects the method that reads it. The first
 * error is kept in firstError_ until the next begin.
 */
#include "formula/lexer/lexer.h"

#include "fields/definitions/formula_field_base.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/function_libraries/function_usage.h"
#include "formula/lexer/keywords.h"
#include "platform/text/characters.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLLexer, CZObject)

const DeclaredVariables::Variable* DeclaredVariables::find(TextView name) const {
    if (variables_.empty()) return nullptr;
    const auto found = variables_.find(foldedName(name));
    return found == variables_.end() ? nullptr : &found->second;
}

void DeclaredVariables::add(TextView name, FLType::Code type, FLScope scope) {
    // A second declaration of the same folded name changes nothing: the first type and scope stay.
    // Use setType to change the type.
    variables_.try_emplace(foldedName(name), Variable{type, scope});
}

// Keeps the scope, and ignores a name that was not declared.
void DeclaredVariables::setType(TextView name, FLType::Code type) {
    const auto found = variables_.find(foldedName(name));
    if (found != variables_.end()) found->second.type = type;
}

// A pointer that find returned for this variable is invalid afterwards.
void DeclaredVariables::remove(TextView name) {
    variables_.erase(foldedName(name));
}

void FLLexer::begin(const CString& text, const RDFormulaFieldDefinitionBase* formula) {
    formula_ = formula;
    firstError_ = errors::none;
    hiddenNames_ = 0;
    reader_.emplace(text);
    position_ = nextPosition_ = readerPosition_ = 0;
    endReached_ = false;
    // The two blanks fill the window and are skipped by nextToken. After two steps, the first
    // character of the text is in current_ with position 0.
    current_ = lookahead_ = u' ';
    nextToken();
}

// position_ belongs to current_, nextPosition_ to lookahead_, and readerPosition_ to the character
// that is read next, so they must move in this order.
void FLLexer::advance() {
    position_ = nextPosition_;
    current_ = lookahead_;
    nextPosition_ = readerPosition_;
    if (endReached_) {
        lookahead_ = 0;
        return;
    }
    lookahead_ = reader_->getChar(readerPosition_);
    if (lookahead_ == 0) {
        // The end appears as a line break and then as zeros. "a" is read as a, line break, 0, so a
        // comment in the last line ends like any other.
        lookahead_ = u'\n';
        endReached_ = true;
    }
}

// Keeps the first error and ignores later ones. The result is false in every case, so a caller can
// return it directly as its own failure.
bool FLLexer::reportError(ErrorNumber error, const CString& text) {
    if (firstError_ || !error) return false;
    CString detail = text;
    // An unknown name in these places may be a function of a library that is not available. If the
    // usage records know its library, the error reports the library instead.
    const bool namesFunction = error == formulaErrors::valueExpected ||
                               error == formulaErrors::remainingText ||
                               error == formulaErrors::functionNameExpected;
    if (namesFunction && is(FLNodeKind::name)) {
        const FLUserFunctionUsage* libraries = environment_.getMainUserFunctionAccess();
        if (!libraries) libraries = environment_.userFunctions();
        CString library;
        if (libraries && libraries->findLibraryOfFunction(token_.text, library)) {
            const bool isAutomationLibrary = foldedName(library) == u"x7lcom";
            error = isAutomationLibrary ? formulaErrors::automationLibraryMissing
                                        : formulaErrors::functionLibraryMissing;
            detail = isAutomationLibrary ? CString() : library;
        }
    }
    firstError_ = setFormulaTextError(error, formula_, reader_->part(0, reader_->getLength()), token_.start,
                                      token_.end, errors::none, detail);
    return false;
}

bool FLLexer::reportRemainingText() {
    // Stretches the current token to the end of the text, so that the error covers everything from
    // its start.
    token_.end = reader_->getLength();
    return reportError(formulaErrors::remainingText);
}

void FLLexer::startToken() {
    // Clears the field, text and function id that the previous token may have left.
    token_ = FLToken();
    token_.start = position_;
}

void FLLexer::endToken(FLNodeKind kind) {
    token_.kind = kind;
    // The end is exclusive, so the characters of the token must have been passed before this call.
    // Without a step, the token is empty.
    token_.end = position_;
}

void FLLexer::endTokenAfter(FLNodeKind kind) {
    advance();
    endToken(kind);
}

void FLLexer::skipBlanks() {
    while (isBlankChar(current_) || current_ == u'\n') advance();
}

void FLLexer::skipToLineEnd() {
    while (current_ != u'\n' && current_ != 0) advance();
}

void FLLexer::nextToken() {
    skipBlanks();
    // A loop, because several comment lines may follow one another. A single slash is left for the
    // division below.
    while (current_ == u'/' && lookahead_ == u'/') {
        skipToLineEnd();
        skipBlanks();
    }
    startToken();
    switch (current_) {
        case 0:
            return endToken(FLNodeKind::endOfText);
        case u'"':
        case u'\'':
            return readString();
        case u'#':
            return readDateTime();
        case u'{':
            return readField();
        case u':':
            if (lookahead_ != u'=') return endTokenAfter(FLNodeKind::colon);
            advance();
            return endTokenAfter(FLNodeKind::assignment);
        case u'<':
        case u'>':
            return readComparison();
        case u'.':
            // ".5" is a number, but a dot without a digit after it is invalid.
            return isAsciiDigit(lookahead_) ? readNumber() : endToken(FLNodeKind::invalid);
        case u';':
            return endTokenAfter(FLNodeKind::sequence);
        case u'(':
            return endTokenAfter(FLNodeKind::openParenthesis);
        case u')':
            return endTokenAfter(FLNodeKind::closeParenthesis);
        case u'[':
            return endTokenAfter(FLNodeKind::openBracket);
        case u']':
            return endTokenAfter(FLNodeKind::closeBracket);
        case u',':
            return endTokenAfter(FLNodeKind::list);
        case u'%':
            return endTokenAfter(FLNodeKind::percent);
        case u'*':
            return endTokenAfter(FLNodeKind::multiply);
        case u'/':
            return endTokenAfter(FLNodeKind::divide);
        case u'^':
            return endTokenAfter(FLNodeKind::power);
        case u'\\':
            return endTokenAfter(FLNodeKind::integerDivide);
        case u'&':
            return endTokenAfter(FLNodeKind::concatenate);
        case u'+':
            return endTokenAfter(FLNodeKind::add);
        case u'-':
            return endTokenAfter(FLNodeKind::subtract);
        case u'$':
            return endTokenAfter(FLNodeKind::toCurrency);
        case u'=':
            return endTokenAfter(FLNodeKind::equal);
        default:
            if (isAsciiDigit(current_)) return readNumber();
            if (isAlphaChar(current_) || current_ == u'_') return readName();
            // The character is not passed, so another call would give the same invalid token.
            // Loops over tokens must stop here, as TokenLister does.
            endToken(FLNodeKind::invalid);
    }
}

void FLLexer::readComparison() {
    const char16_t first = current_;
    advance();
    if (current_ == u'=') {
        endTokenAfter(first == u'<' ? FLNodeKind::lessOrEqual : FLNodeKind::greaterOrEqual);
    } else if (first == u'<' && current_ == u'>') {
        endTokenAfter(FLNodeKind::notEqual);
    } else {
        // The sign has already been passed, so this must not advance again: in "<5", the 5 is the
        // start of the next token.
        endToken(first == u'<' ? FLNodeKind::less : FLNodeKind::greater);
    }
}

// Leaves the token as it was if the word is missing, so that lookups can be chained with "or". The
// table's numbers must be token kinds.
bool FLLexer::setKeyword(const WordTable& table, TextView name, FLToken& token) {
    LONG id = 0;
    if (!table.find(name, id)) return false;
    token.kind = static_cast<FLNodeKind>(id);
    return true;
}

bool FLLexer::setFunction(const WordTable& table, TextView name, FLToken& token) {
    if (!table.find(name, token.functionId)) return false;
    token.kind = FLNodeKind::functionName;
    token.text = name;
    return true;
}

bool FLLexer::lookupKeyword(TextView name) {
    return setKeyword(commonKeywords(), name, token_) || setKeyword(declarationWords(), name, token_);
}

bool FLLexer::lookupFunctionName(TextView name) {
    // The first table that has the name wins, so a built-in function name takes precedence over an
    // alias or a short constant name.
    return setFunction(functionNames(), name, token_) || setFunction(firstSyntaxFunctions(), name, token_) ||
           setFunction(shortConstantNames(), name, token_);
}

}  // namespace varnock
