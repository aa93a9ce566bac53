/*
 * Checks the search for files by pattern through a list of folders, and the search for modules,
 * whose names are given with the ending .dll but found as .so.
 */
#include "foundation/files/file_finder.h"

#include <gtest/gtest.h>

#include "platform/modules/loader.h"
#include "support/temp_folder.h"
#include "support/text.h"
#include "support/without_descriptors.h"

namespace varnock {

TEST(FileFinder, GoesFolderByFolder) {
    const TempFolder folder;
    std::filesystem::create_directories(folder.path("a"));
    // A folder whose name fits the pattern must not be found.
    std::filesystem::create_directories(folder.path("b/qvxf_folder.so"));
    for (const char* name : {"a/qvxf_2.so", "a/QVXF_1.SO", "a/other.so", "b/qvxf_3.so"})
        folder.write(name, "");
    CZFileFinder finder;
    // The empty entry and the missing folder are passed over without an error.
    const CString folders = folder.text("a") + u";;" + folder.text("missing") + u";" + folder.text("b");
    ASSERT_EQ(finder.init(u"qvxf_*.dll", folders, {}), errors::none);
    CString path;
    for (const char* expected : {"a/QVXF_1.SO", "a/qvxf_2.so", "b/qvxf_3.so"}) {
        ASSERT_EQ(finder.findNext(path), errors::none);
        EXPECT_EQ(path, folder.text(expected));
    }
    EXPECT_EQ(finder.findNext(path), errors::noMoreFiles);

    // The folder is needed only while initForModules runs. It is reset before findNext, which must
    // still find the module and, with false, gives its name without the folder.
    setCurrentInstanceFolder(folder.text("b/"));
    ASSERT_EQ(finder.initForModules(u"qvxf_3.dll"), errors::none);
    setCurrentInstanceFolder({});
    ASSERT_EQ(finder.findNext(path, false), errors::none);
    EXPECT_EQ(path, u"qvxf_3.so");
}

TEST(FileFinder, TellsTooManyOpenFilesFromAnEmptyFolder) {
    if (WithoutDescriptors::misleadsSanitizers) GTEST_SKIP();
    CZFileFinder finder;
    CString path;
    ASSERT_EQ(finder.init(u"*", u"/etc", {}), errors::none);
    // Running out of descriptors must not look like the normal end of a search,
    // errors::noMoreFiles.
    const WithoutDescriptors moment;
    EXPECT_EQ(finder.findNext(path), errors::tooManyOpenFiles);
}

}  // namespace varnock
