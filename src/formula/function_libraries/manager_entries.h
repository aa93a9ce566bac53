/* The functions that the manager of user function libraries exports, and the records that it exchanges with
 * the system. This header is for the authors of managers and libraries. It is plain C, so that modules can be
 * written in any language. Numbers and amounts are passed times 100. Texts of type char16_t are UTF-16, and
 * all others are in the narrow code page that is set for modules; both end with a zero. Later versions may
 * add members at the end of records that begin with their size. */
#pragma once

#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

#define FX_ENTRY __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* The results of library functions. */
enum FXResult {
    fxMessage = -1, /* FXManagerErrorHandler has the text */
    fxDone = 0,
    fxMemoryFull = 1,
    fxStringTooLong = 2,
    fxDivisionByZero = 3,
    fxArraySubscript = 4,
    fxStringSubscript = 5
};

/* Amounts are numbers or currency; such a parameter is always passed as currency. */
enum FXParameterType {
    fxNumber = 1,
    fxCurrency = 2,
    fxAmount = 3,
    fxBoolean = 5,
    fxDate = 6,
    fxString = 7,
    fxNumberRange = 8,
    fxCurrencyRange = 9,
    fxAmountRange = 10,
    fxDateRange = 13,
    fxStringRange = 14,
    fxNumberArray = 15,
    fxCurrencyArray = 16,
    fxAmountArray = 17,
    fxBooleanArray = 19,
    fxDateArray = 20,
    fxStringArray = 21,
    fxTime = 23,
    fxDateTime = 24,
    fxTimeRange = 25,
    fxDateTimeRange = 26,
    fxTimeArray = 27,
    fxDateTimeArray = 28,
    fxNumberRangeArray = 29,
    fxCurrencyRangeArray = 30,
    fxAmountRangeArray = 31,
    fxDateRangeArray = 32,
    fxTimeRangeArray = 33,
    fxDateTimeRangeArray = 34,
    fxStringRangeArray = 35
};

enum FXReturnType {
    fxReturnsString = 1,
    fxReturnsNumber,
    fxReturnsDate,
    fxReturnsBoolean,
    fxReturnsCurrency,
    fxReturnsDateRange,
    fxReturnsNumberRange,
    fxReturnsCurrencyRange,
    fxReturnsStringRange,
    fxReturnsStringArray,
    fxReturnsNumberArray,
    fxReturnsDateArray,
    fxReturnsBooleanArray,
    fxReturnsCurrencyArray,
    fxReturnsTime,
    fxReturnsDateTime,
    fxReturnsTimeRange,
    fxReturnsDateTimeRange,
    fxReturnsTimeArray,
    fxReturnsDateTimeArray,
    fxReturnsNumberRangeArray,
    fxReturnsCurrencyRangeArray,
    fxReturnsDateRangeArray,
    fxReturnsTimeRangeArray,
    fxReturnsDateTimeRangeArray,
    fxReturnsStringRangeArray
};

enum FXRangeFlag { fxWithoutUpper = 1, fxWithoutLower = 2, fxNoUpperBound = 4, fxNoLowerBound = 8 };

enum { fxMostParameters = 50, fxLibraryNameLength = 256 };

/* The properties of a function. Owned by the manager. */
typedef struct FXFunctionInfo {
    uint32_t size;
    int32_t returnType;
    int32_t parameterCount;
    int32_t parameterTypes[fxMostParameters];
    uint16_t needsPrintTime; /* can only run while records are printed */
    uint16_t keepsState;     /* keeps data from one record to the next */
    uint32_t reserved[2];
    uint32_t computesResultSize; /* needs FXManagerCallUFMemCalc before it returns texts or arrays */
} FXFunctionInfo;

typedef struct FXFunctionEntry {
    const char* declaration; /* "Number Twice (Number)" */
    void* reserved;
} FXFunctionEntry;

typedef struct FXLibraryInfo {
    uint16_t size;
    uint16_t functionCount;
    const FXFunctionEntry* functions;
    char16_t name[fxLibraryNameLength];
} FXLibraryInfo;

typedef struct FXMoment {
    int32_t day;     /* 1 January 4713 BC is day 1; -1 for no date */
    int32_t seconds; /* since midnight; -1 for no time */
} FXMoment;

typedef union FXValue {
    double number;
    uint16_t truth;
    FXMoment moment; /* dates use only `day`, times only `seconds` */
    char* text;
} FXValue;

typedef struct FXArgument {
    uint16_t size;
    uint16_t elementCount; /* 0 if the argument is not an array */
    int32_t type;
    const struct FXArgument* next; /* null for the last argument */
    const FXValue* values;         /* lower and upper bound of a range, all elements of an array */
    const uint8_t* rangeFlags;     /* one for each range, or null */
} FXArgument;

/* How much memory the result of a function needs. */
typedef struct FXResultSize {
    uint16_t size;
    uint16_t elementCount; /* at most 1000 */
    uint16_t textSize;     /* bytes of each text with its closing zero */
    const FXArgument* arguments;
} FXResultSize;

typedef struct FXCall {
    uint16_t size;
    uint16_t function;
    uint16_t elementCount; /* of an array: before the call the maximum, after it the actual number */
    uint16_t textSize;     /* bytes for each text with its closing zero */
    uint32_t job;
    const FXArgument* arguments;
    FXValue* result; /* laid out like an argument's values; texts are written where `text` points */
    uint8_t* rangeFlags;
} FXCall;

/* Functions are numbered from 0 across all libraries. Unless stated otherwise, 0 means success. */
FX_ENTRY int32_t FXManagerInitialize(uint32_t threadSafe);
FX_ENTRY void FXManagerTerminate(void);
FX_ENTRY uint32_t FXManagerGetVersion(void);
FX_ENTRY uint16_t FXManagerGetNUserFunctions(void);
/* Returns a number other than 0 if the function exists. */
FX_ENTRY int32_t FXManagerLookUpUF(const char16_t* name, uint16_t* function);
/* Texts that the manager returns must be released with FXManagerFreeString. */
FX_ENTRY int32_t FXManagerLoadUFText(uint16_t function, char16_t** text);
FX_ENTRY int32_t FXManagerLoadUFModuleName(uint16_t function, char16_t** library);
FX_ENTRY int32_t FXManagerLoadUFTemplate(uint16_t function, char16_t** text);
FX_ENTRY void FXManagerFreeString(char16_t** text);
FX_ENTRY uint16_t FXManagerGetNInUseUFLs(void);
FX_ENTRY const FXFunctionInfo* FXManagerGetFunctionInfo(uint16_t function);
FX_ENTRY int32_t FXManagerUsingFunction(uint16_t function);
FX_ENTRY int32_t FXManagerNotUsingFunction(uint16_t function);
FX_ENTRY int32_t FXManagerGetNthInUseUFLInfo(uint16_t number, uint16_t* firstFunction,
                                             FXLibraryInfo* library);
FX_ENTRY int32_t FXManagerCallUFEntry(uint16_t function, FXCall* call);
FX_ENTRY int32_t FXManagerCallUFMemCalc(uint16_t function, FXResultSize* result);
FX_ENTRY void FXManagerStartJob(uint32_t job);
FX_ENTRY void FXManagerEndJob(uint32_t job);
/* The manager owns the returned bytes, which are valid until its next call. */
FX_ENTRY int32_t FXManagerSaveUFLState(uint32_t job, const char16_t* library, const void** state,
                                       uint32_t* size);
FX_ENTRY int32_t FXManagerRestoreUFLState(uint32_t job, const char16_t* library, const void* state,
                                          uint32_t size);
FX_ENTRY void FXManagerErrorHandler(const FXCall* call, int32_t result, char16_t** text);
/* Returns 31684 if the number words are missing, and 31681 if they are damaged. */
FX_ENTRY int32_t FXManagerGetQVToWordsDLLLoadStatus(void);
/* Here, the number is not multiplied by 100. Returns null if it can't be written in words. */
FX_ENTRY char16_t* FXManagerTranslateNumberToWordsUnicode(double number, int32_t decimals, int32_t form);

#ifdef __cplusplus
}
#endif
