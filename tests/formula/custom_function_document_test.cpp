// Custom functions in XML documents and repositories.
#include "formula/custom_functions/function_document.h"
#include "formula/custom_functions/function_repository.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

CString documentOf(const CString& text, const CString& syntax = u"varnock") {
    return u"<?xml version=\"1.0\"?>\n<customFunction name=\"Raised\" version=\"1\">\n  <syntax>" + syntax +
           u"</syntax>\n  <returnType>Number</returnType><text>" + text +
           u"</text>\n  <arguments><argument><name>rate</name><type>curreny range</type><description>a "
           u"&amp;lt; b"
           u"</description><defaultValues><defaultValue>1</defaultValue><defaultValue/></defaultValues></"
           u"argument>"
           u"</arguments>\n  <exposedInExperts>FALSE</exposedInExperts><category>Tax</category><author/>"
           u"<synopsis>s</synopsis><helpText>h</helpText><dependees><dependee>Other</dependee></dependees>"
           u"</customFunction>";
}

class FunctionDocuments : public FormulaTest {
protected:
    FunctionDocuments() : function(addFunction(u"Fresh", u"")) {}

    RDCustomFunctionFieldDefinition& function;
    std::vector<CString> dependees;
};

TEST_F(FunctionDocuments, DescribeFunctionsCompletely) {
    ASSERT_EQ(loadCustomFunctionXml(function, documentOf(u"formula = 1 &amp;lt; 2", u"BASIC"), dependees),
              errors::none);
    EXPECT_EQ(function.storedName(), u"Raised");
    EXPECT_EQ(function.text(), u"formula = 1 < 2");
    EXPECT_EQ(function.syntax(), QVFormulaSyntax::basic);
    ASSERT_TRUE(function.signature());
    EXPECT_EQ(function.signature()->resultType, FLType::number);
    ASSERT_EQ(function.signature()->arguments.size(), 1u);
    EXPECT_EQ(function.signature()->arguments[0].type, FLType::currencyRange);
    EXPECT_FALSE(function.info().exposedInExperts);
    EXPECT_EQ(function.info().category, u"Tax");
    ASSERT_EQ(function.info().argumentDescriptions.size(), 1u);
    EXPECT_EQ(function.info().argumentDescriptions[0].description, u"a < b");
    EXPECT_EQ(function.info().argumentDescriptions[0].defaultValues, (std::vector<CString>{u"1", u""}));
    EXPECT_EQ(dependees, std::vector<CString>{u"Other"});
}

TEST_F(FunctionDocuments, ThatAreInvalidChangeNothing) {
    struct Case {
        const char16_t* part;
        const char16_t* replacement;
        ErrorNumber error;
    };
    const Case cases[] = {
        {u"</customFunction>", u"", errors::notImplemented},
        {u"name=\"Raised\"", u"", errors::notImplemented},
        {u"\"Raised\"", u"\"1st\"", errors::notImplemented},
        {u"\"Raised\"", u"\"while\"", errors::notImplemented},
        {u"\n<customFunction", u"<!DOCTYPE x [<!ENTITY a \"b\">]><customFunction", errors::notImplemented},
        {u"varnock", u"pascal", errors::wrongVersion},
        {u"<author/>", u"", errors::wrongVersion},
        {u"FALSE", u"no", errors::wrongVersion}};
    for (const Case& one : cases) {
        CString document = documentOf(u"1");
        document.replace(one.part, one.replacement);
        EXPECT_EQ(loadCustomFunctionXml(function, document, dependees), one.error) << narrow(one.part);
    }
    EXPECT_EQ(function.storedName(), u"Fresh");
    EXPECT_TRUE(dependees.empty());
}

TEST_F(FunctionDocuments, RefreshFunctionsFromTheirRepository) {
    class Session : public RepositorySession {
        ErrorNumber getProperty(TextView, CString& value) override {
            value = u"/functions";
            return errors::none;
        }
        ErrorNumber queryFolder(const CString& folder, TextView, TextView, CString& items) override {
            items = u"<item DisplayName=\"raised\" URI=\"" + folder +
                    u"/1\"><item DisplayName=\"RAISED\" URI=\"2\">";
            return errors::none;
        }
        ErrorNumber readItem(const CString& uri, TextView, CString& value) override {
            value = documentOf(uri) + u"\r\n";
            return errors::none;
        }
    };
    RDCustomFunctionFieldDefinition& raised = addFunction(u"Raised", u"old");
    RDCustomFunctionInfo info;
    info.takenFromRepository = true;
    info.repositoryReference = u"SCHEMA=\"repo://host:6400/{1}\"";
    raised.setInfo(info);

    bool changed = true;
    EXPECT_EQ(refreshFromRepository(fields(), changed), errors::none);
    EXPECT_FALSE(changed);
    supplyRepositorySession(u"host:6400", std::make_shared<Session>());
    EXPECT_EQ(refreshFromRepository(fields(), changed), errors::none);
    EXPECT_TRUE(changed);
    EXPECT_EQ(raised.text(), u"/functions/1");
    EXPECT_EQ(refreshFromRepository(fields(), changed), errors::none);
    EXPECT_FALSE(changed);
    supplyRepositorySession(u"host:6400", nullptr);
}

}  // namespace
}  // namespace varnock
