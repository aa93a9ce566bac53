/* The functions of the module "oxlate32", which converts rendered pages and group trees to HTML. They are
 * plain C, and texts are UTF-8. */
#pragma once

#include <stdint.h>

#define TRANSLATOR_ENTRY __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

enum { translatorVersion = 0x100 };
enum TranslatorRequestKind { translatePageData, translateGroupTreeData };

struct TranslatorRequest {
    uint16_t size;
    const char* sourceFile;
    const char* baseUrl;
    const char* groupPath; /* the numbers of the path, joined by "-" */
    uint16_t kind;
};

struct TranslatorDestination {
    uint16_t size;
    const char* targetFile;
};

enum TranslatorLinks {
    translatorLinksInPage = 1,
    translatorLinksInTree = 3,
    translatorLinksInFrames = 4,
    translatorNoLinks = 5
};

struct TranslatorOptions {
    uint16_t size;
    uint16_t isForPage;
    const char* imageUrl;
    uint32_t hasLinks;
    const char* linkTarget;
    uint16_t linkStyle;
    const char* imageFolder;
    uint32_t toolbarAtTop;
    uint32_t toolbarAtBottom;
    uint32_t hasRefreshButton;
    uint32_t hasSearchBox;
    const char* openPath;  /* only for a group tree */
    const char* pageFrame; /* the frame in which links of a group tree open their pages */
};

/* All functions return 0 on success. */
TRANSLATOR_ENTRY int32_t EXInitialize(uint32_t version);
TRANSLATOR_ENTRY int32_t EXTerminate(void);
TRANSLATOR_ENTRY int32_t EXInitPageExport(uint32_t version, const struct TranslatorRequest* request,
                                          uint32_t formatIndex, const struct TranslatorOptions* options,
                                          uint32_t destinationIndex,
                                          const struct TranslatorDestination* destination, void** context);
TRANSLATOR_ENTRY int32_t EXFormatPage(void* context);
TRANSLATOR_ENTRY int32_t EXTermPageExport(void* context, int32_t failed);

#ifdef __cplusplus
}
#endif
