// The manager of user function libraries that comes with the system. It has no libraries of its own, and only
// converts numbers to words.
#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "formula/function_libraries/manager_entries.h"
#include "number_words.h"
#include "platform/locale/locale_settings.h"

namespace {

constexpr int32_t noSuchFunction = -2;

char16_t* copyForCaller(std::u16string_view text) {
    auto* copy = static_cast<char16_t*>(std::calloc(text.size() + 1, sizeof(char16_t)));
    if (copy) std::ranges::copy(text, copy);
    return copy;
}

int32_t noText(char16_t** text) {
    *text = nullptr;
    return noSuchFunction;
}

}  // namespace

int32_t FXManagerInitialize(uint32_t) {
    return fxDone;
}
void FXManagerTerminate() {}
uint32_t FXManagerGetVersion() {
    return 0x0900;
}

uint16_t FXManagerGetNUserFunctions() {
    return 0;
}
int32_t FXManagerLookUpUF(const char16_t*, uint16_t*) {
    return 0;
}
int32_t FXManagerLoadUFText(uint16_t, char16_t** text) {
    return noText(text);
}
int32_t FXManagerLoadUFModuleName(uint16_t, char16_t** library) {
    return noText(library);
}
int32_t FXManagerLoadUFTemplate(uint16_t, char16_t** text) {
    return noText(text);
}
void FXManagerFreeString(char16_t** text) {
    std::free(*text);
    *text = nullptr;
}

uint16_t FXManagerGetNInUseUFLs() {
    return 0;
}
const FXFunctionInfo* FXManagerGetFunctionInfo(uint16_t) {
    return nullptr;
}
int32_t FXManagerUsingFunction(uint16_t) {
    return noSuchFunction;
}
int32_t FXManagerNotUsingFunction(uint16_t) {
    return noSuchFunction;
}
int32_t FXManagerGetNthInUseUFLInfo(uint16_t, uint16_t*, FXLibraryInfo*) {
    return noSuchFunction;
}
int32_t FXManagerCallUFEntry(uint16_t, FXCall*) {
    return noSuchFunction;
}
int32_t FXManagerCallUFMemCalc(uint16_t, FXResultSize*) {
    return noSuchFunction;
}

void FXManagerStartJob(uint32_t) {}
void FXManagerEndJob(uint32_t) {}
int32_t FXManagerSaveUFLState(uint32_t, const char16_t*, const void** state, uint32_t* size) {
    *state = nullptr;
    *size = 0;
    return noSuchFunction;
}
int32_t FXManagerRestoreUFLState(uint32_t, const char16_t*, const void*, uint32_t) {
    return noSuchFunction;
}
void FXManagerErrorHandler(const FXCall*, int32_t, char16_t** text) {
    *text = nullptr;
}

int32_t FXManagerGetQVToWordsDLLLoadStatus() {
    return fxDone;
}

char16_t* FXManagerTranslateNumberToWordsUnicode(double number, int32_t decimals, int32_t form) {
    constexpr unsigned primaryLanguage = 0x03FF;
    constexpr unsigned german = 0x07;
    const bool isGerman = (varnock::userLocaleId() & primaryLanguage) == german;
    const std::u16string words =
        numberInWords(number, decimals, static_cast<NumberForm>(form), isGerman ? germanWords : englishWords);
    return words.empty() ? nullptr : copyForCaller(words);
}
