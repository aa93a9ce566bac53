// A manager module with two function libraries. Their functions return their arguments in another form, so
// that tests can check both.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "formula/function_libraries/manager_entries.h"

namespace {

using Body = int32_t(FXCall&);

int32_t twice(FXCall& call) {
    // Fails unless the amount arrives as currency, and the job has the handle of the test's records.
    if (call.arguments->type != fxCurrency || call.job != 77) return fxMessage;
    call.result->number = call.arguments->values->number * 2;
    return fxDone;
}

int32_t glue(FXCall& call) {
    std::string joined;
    for (int i = 0; i < call.arguments->elementCount; ++i) joined += call.arguments->values[i].text;
    // Writes no terminating zero if the text fills its room, as faulty functions may do.
    std::memcpy(call.result->text, joined.data(), std::min<std::size_t>(joined.size(), call.textSize));
    return fxDone;
}

// Excludes the bounds that the given range includes, and includes those that it excludes.
int32_t turn(FXCall& call) {
    std::copy_n(call.arguments->values, 2, call.result);
    *call.rangeFlags = *call.arguments->rangeFlags ^ (fxWithoutUpper | fxWithoutLower);
    return fxDone;
}

// Returns the numbers from 1 on, and claims to have written all of them, even if there was room for fewer.
int32_t countUp(FXCall& call) {
    const int count = static_cast<int>(call.arguments->values->number / 100);
    for (int i = 0; i < std::min<int>(count, call.elementCount); ++i) call.result[i].number = (i + 1) * 100.0;
    call.elementCount = static_cast<uint16_t>(count);
    return fxDone;
}

int32_t fail(FXCall& call) {
    return static_cast<int32_t>(call.arguments->values->number / 100);
}

struct Function {
    const char16_t* name;
    const char16_t* library;
    FXFunctionInfo info;
    Body* body;
};

FXFunctionInfo declare(FXReturnType returnType, FXParameterType parameter, bool keepsState,
                       bool computesSize = false) {
    FXFunctionInfo info{};
    info.size = sizeof info;
    info.returnType = returnType;
    info.parameterCount = 1;
    info.parameterTypes[0] = parameter;
    info.keepsState = keepsState;
    info.computesResultSize = computesSize;
    return info;
}

const Function functions[] = {
    {u"Twice", u"Alpha", declare(fxReturnsCurrency, fxAmount, true), twice},
    {u"Glue", u"Alpha", declare(fxReturnsString, fxStringArray, true, true), glue},
    {u"Turn", u"Beta", declare(fxReturnsNumberRange, fxNumberRange, false), turn},
    {u"CountUp", u"Beta", declare(fxReturnsNumberArray, fxNumber, false, true), countUp},
    {u"Fail", u"Beta", declare(fxReturnsNumber, fxNumber, false), fail}};
constexpr uint16_t count = sizeof functions / sizeof functions[0];

const FXFunctionEntry alpha[] = {{"Currency Twice (Amount)", nullptr}, {"Glue", nullptr}};
const FXFunctionEntry beta[] = {{"NumberRange Turn (NumberRange)", nullptr},
                                {"NumberArray CountUp (Number)", nullptr},
                                {"Number Fail (Number)", nullptr}};

std::string state = "fresh";

char16_t* copyOf(const char16_t* text) {
    const std::size_t size = (std::char_traits<char16_t>::length(text) + 1) * sizeof(char16_t);
    return static_cast<char16_t*>(std::memcpy(std::malloc(size), text, size));
}

bool sameLetters(const char16_t* a, const char16_t* b) {
    for (; *a && (*a | 0x20) == (*b | 0x20); ++a) ++b;
    return *a == *b;
}

}  // namespace

int32_t FXManagerInitialize(uint32_t) {
    return 0;
}
void FXManagerTerminate() {}
uint32_t FXManagerGetVersion() {
    return 1;
}
uint16_t FXManagerGetNUserFunctions() {
    return count;
}
int32_t FXManagerLookUpUF(const char16_t* name, uint16_t* function) {
    for (uint16_t i = 0; i < count; ++i) {
        if (!sameLetters(functions[i].name, name)) continue;
        *function = i;
        return 1;
    }
    return 0;
}
int32_t FXManagerLoadUFText(uint16_t, char16_t**) {
    return 1;
}
int32_t FXManagerLoadUFModuleName(uint16_t function, char16_t** library) {
    *library = copyOf(functions[function].library);
    return 0;
}
int32_t FXManagerLoadUFTemplate(uint16_t, char16_t**) {
    return 1;
}
void FXManagerFreeString(char16_t** text) {
    std::free(*text);
    *text = nullptr;
}
uint16_t FXManagerGetNInUseUFLs() {
    return 2;
}
const FXFunctionInfo* FXManagerGetFunctionInfo(uint16_t function) {
    return function < count ? &functions[function].info : nullptr;
}
int32_t FXManagerUsingFunction(uint16_t) {
    return 0;
}
int32_t FXManagerNotUsingFunction(uint16_t) {
    return 0;
}
int32_t FXManagerGetNthInUseUFLInfo(uint16_t number, uint16_t* firstFunction, FXLibraryInfo* library) {
    *firstFunction = number ? 2 : 0;
    library->functions = number ? beta : alpha;
    library->functionCount = number ? 3 : 2;
    std::copy_n(number ? u"Beta" : u"Alpha", number ? 5 : 6, library->name);
    return 0;
}
int32_t FXManagerCallUFEntry(uint16_t function, FXCall* call) {
    return functions[function].body(*call);
}
int32_t FXManagerCallUFMemCalc(uint16_t function, FXResultSize* result) {
    result->elementCount = 5;
    if (functions[function].body != glue) return 0;
    result->textSize = 1;
    for (int i = 0; i < result->arguments->elementCount; ++i) {
        result->textSize += static_cast<uint16_t>(std::strlen(result->arguments->values[i].text));
    }
    return 0;
}
void FXManagerStartJob(uint32_t) {}
void FXManagerEndJob(uint32_t) {}
int32_t FXManagerSaveUFLState(uint32_t, const char16_t*, const void** bytes, uint32_t* size) {
    *bytes = state.data();
    *size = static_cast<uint32_t>(state.size());
    return 0;
}
int32_t FXManagerRestoreUFLState(uint32_t, const char16_t*, const void* bytes, uint32_t size) {
    state.assign(static_cast<const char*>(bytes), size);
    return 0;
}
void FXManagerErrorHandler(const FXCall*, int32_t, char16_t** text) {
    *text = copyOf(u"It went wrong.");
}
int32_t FXManagerGetQVToWordsDLLLoadStatus() {
    return 31684;
}
char16_t* FXManagerTranslateNumberToWordsUnicode(double, int32_t, int32_t) {
    return nullptr;
}
