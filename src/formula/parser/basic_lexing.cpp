// The lexer for the Basic syntax.
#include "formula/builtin_functions/function_names.h"
#include "formula/lexer/keywords.h"
#include "formula/parser/basic_parser.h"
#include "platform/text/characters.h"

namespace varnock {

// Expects a blank in `current_`, with the underscore as lookahead. Looks ahead through the reader
// alone and then seeks back, so the lexer's state is unchanged if other text follows the
// underscore.
bool FLBasicSyntaxParser::skipLineContinuation() {
    if (lookahead_ != u'_' || endReached_) return false;
    const LONG behindUnderscore = readerPosition_;
    LONG position = behindUnderscore;
    char16_t character = 0;
    do {
        character = reader_->getChar(position);
    } while (isBlankChar(character));
    reader_->seek(behindUnderscore);
    if (character != u'\n') return false;
    while (current_ != u'\n') advance();
    return true;
}

void FLBasicSyntaxParser::skipBlanks() {
    while (isBlankChar(current_)) {
        // After a continuation `current_` is the newline, and the advance() below steps over it.
        // The line break thus counts as a blank and yields no endOfLine token.
        skipLineContinuation();
        advance();
    }
}

void FLBasicSyntaxParser::skipToLineEnd() {
    // Skipping blanks at each step lets a remark run on to the next line after a continuation.
    for (skipBlanks(); current_ != u'\n' && current_ != 0; skipBlanks()) advance();
}

void FLBasicSyntaxParser::nextToken() {
    skipBlanks();
    if (current_ == u'\'') skipToLineEnd();
    // Must follow the skipping, so that the token starts at its own first character.
    startToken();
    switch (current_) {
        case u'\n':
            return endTokenAfter(FLNodeKind::endOfLine);
        case u'/':
            return endTokenAfter(FLNodeKind::divide);
        case u':':
            return endTokenAfter(FLNodeKind::colon);
        case u'[':
        case u']':
        case u';':
        case u'$':
        case u'%':
            return endToken(FLNodeKind::invalid);
        default:
            return FLSyntaxParser::nextToken();
    }
}

bool FLBasicSyntaxParser::lookupKeyword(TextView name) {
    // The common table comes first, so its entry wins if both have the name.
    return setKeyword(commonKeywords(), name, token_) || setKeyword(basicKeywords(), name, token_);
}

bool FLBasicSyntaxParser::lookupFunctionName(TextView name) {
    return setFunction(functionNames(), name, token_) || setFunction(basicFunctions(), name, token_);
}

// Skips the remark as characters, not tokens, so that its text can't cause syntax errors. The
// newline becomes the next token.
void FLBasicSyntaxParser::skipRemark() {
    skipToLineEnd();
    nextToken();
}

void FLBasicSyntaxParser::skipBlankLines() {
    while (is(FLNodeKind::endOfLine) || is(FLNodeKind::remark)) {
        if (is(FLNodeKind::remark)) skipToLineEnd();
        nextToken();
    }
}

void FLBasicSyntaxParser::skipSeparators() {
    while (is(FLNodeKind::endOfLine) || is(FLNodeKind::remark) || is(FLNodeKind::colon)) {
        if (is(FLNodeKind::remark)) skipToLineEnd();
        nextToken();
    }
}

}  // namespace varnock
