#include "platform/com/class_registry.h"

#include <gtest/gtest.h>

#include "platform/com/command_target.h"
#include "platform/settings/registry.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

constexpr CLSID ownClass{1, 2, 3, {4}};

class Numbered : public Implements<CCmdTarget, ISupportErrorInfo> {
public:
    explicit Numbered(HRESULT number) : number_(number) {}
    HRESULT InterfaceSupportsErrorInfo(const IID&) override { return number_; }

private:
    HRESULT number_;
};

ClassRegistration registerNumbered(HRESULT number) {
    return registerClass(ownClass, u"Test.Numbered.1", [number](const IID& id, void** out) {
        return CountedPtr<Numbered>(new Numbered(number))->QueryInterface(id, out);
    });
}

HRESULT numberOfNew() {
    CountedPtr<ISupportErrorInfo> made;
    const HRESULT result = createInstance(ownClass, made);
    return failed(result) ? result : made->InterfaceSupportsErrorInfo(IID());
}

TEST(ClassRegistry, createsWhatThisProcessOffers) {
    const ClassRegistration first = registerNumbered(1);
    {
        const ClassRegistration second = registerNumbered(2);
        EXPECT_EQ(numberOfNew(), 2);
    }
    EXPECT_EQ(numberOfNew(), 1);
    CLSID id;
    EXPECT_EQ(classIdFromProgramId(u"TEST.numbered.1", id), S_OK);
    EXPECT_EQ(id, ownClass);
    CountedPtr<IDispatch> made;
    EXPECT_EQ(createInstance(ownClass, made), E_NOINTERFACE);
}

TEST(ClassRegistry, createsWhatModulesInTheSettingsOffer) {
    const TempFolder folder;
    registry::setFile(
        folder.write("registry.ini",
                     "[SOFTWARE\\Classes\\Test.Served\\CLSID]\n"
                     "= \"{11111111-2222-3333-0102-030405060708}\"\n"
                     "[SOFTWARE\\Classes\\CLSID\\{11111111-2222-3333-0102-030405060708}\\InprocServer32]\n"
                     "= \"" TEST_MODULES "class_server.dll\"\n"));
    CLSID id;
    EXPECT_EQ(classIdFromProgramId(u"Test.Served", id), S_OK);
    CountedPtr<IUnknown> made;
    EXPECT_EQ(createInstance(id, made), S_OK);
    EXPECT_TRUE(made);
    EXPECT_EQ(numberOfNew(), REGDB_E_CLASSNOTREG);

    registry::setFile(
        folder.write("relative.ini",
                     "[SOFTWARE\\Classes\\CLSID\\{11111111-2222-3333-0102-030405060708}\\InprocServer32]\n"
                     "= \"./class_server.dll\"\n"));
    const std::filesystem::path former = std::filesystem::current_path();
    std::filesystem::current_path(TEST_MODULES);
    EXPECT_EQ(createInstance(id, made), REGDB_E_CLASSNOTREG) << "a module must be named by its full path";
    std::filesystem::current_path(former);
    EXPECT_EQ(classIdFromProgramId(u"Test.Numbered.1", id), REGDB_E_CLASSNOTREG);
    registry::setFile({});
}

}  // namespace
}  // namespace varnock
