/*
 * Follows the information kept with a custom function through the steps that can change it: a new
 * signature, copying into a report, and saving and loading. The signature gives the names and
 * types of the arguments, while descriptions and default values are set separately and matched to
 * them. Setting a signature therefore comes first in the description test, and each later
 * signature makes the function match them again. The address of the repository isn't stored by
 * itself but worked out from the reference text.
 */
#include "fields/definitions/custom_function_field.h"

#include "support/field_records.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

TEST(CustomFunction, KnowsTheAddressOfItsRepository) {
    const struct {
        const char16_t* reference;
        const char16_t* uri;
    } cases[]{
        {u"", u""},
        {u"ITEM=\"x\";SCHEMA=\"repo://server:6400/{12}\"", u"server:6400"},
        {u"SCHEMA=\"repo:///{12}\"", u""},
        {u"SCHEMA=\"repo://server", u""},
        {u"repo://server/{12}", u""},
    };
    for (const auto& expected : cases) {
        RDCustomFunctionInfo info;
        info.repositoryReference = expected.reference;
        EXPECT_EQ(info.getRepositoryUri(), expected.uri);
    }
}

using Arguments = std::vector<std::pair<const char16_t*, FLType::Code>>;

// Sets the function's signature, as the compiler does.
void compileAs(RDCustomFunctionFieldDefinition& function, const Arguments& arguments) {
    auto signature = std::make_unique<FLFunctionSignature>();
    for (const auto& [name, type] : arguments) signature->arguments.push_back({name, type});
    // The function takes over the signature, replacing the one from an earlier call.
    function.setCompiledSignature(std::move(signature));
}

TEST(CustomFunction, DescriptionsFollowTheirArguments) {
    RDFieldManagerBase manager;
    RDCustomFunctionFieldDefinition function(&manager, u"Discount");
    compileAs(function, {{u"amount", FLType::currency}, {u"rate", FLType::number}});
    // Descriptions carry no argument names and are assigned by position: the first goes to
    // `amount`, the second to `rate`.
    function.setArgumentDescriptions({{u"the sum", {u"$10"}}, {u"in percent", {u"5", u"10"}}});

    const auto descriptions = [&] {
        std::vector<CString> texts;
        for (const RDArgumentDescription& one : function.info().argumentDescriptions)
            texts.push_back(one.description);
        return texts;
    };
    using Texts = std::vector<CString>;
    const struct {
        const char* change;
        Arguments arguments;
        Texts descriptions;
    } cases[]{
        {"moved", {{u"rate", FLType::number}, {u"amount", FLType::currency}}, {u"in percent", u"the sum"}},
        {"renamed",
         {{u"percent", FLType::number}, {u"amount", FLType::currency}},
         {u"in percent", u"the sum"}},
        {"of another type", {{u"percent", FLType::string}, {u"amount", FLType::currency}}, {u"", u"the sum"}},
        {"removed", {{u"amount", FLType::currency}}, {u"the sum"}},
        {"back again",
         {{u"amount", FLType::currency}, {u"RATE", FLType::number}},
         {u"the sum", u"in percent"}},
    };
    // The cases work on one function, so each starts from what the last one left and their order
    // matters. `rate` is found by name when moved, and as `percent` it keeps its text because
    // place and type are unchanged. Becoming a string loses the text. In the last case `RATE` gets
    // it back, although the argument was gone in between and is now spelled in capitals.
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.change);
        compileAs(function, expected.arguments);
        EXPECT_EQ(descriptions(), expected.descriptions);
    }
    // The default values have to return together with the text; index 1 is `RATE` after the last
    // case.
    EXPECT_EQ(function.info().argumentDescriptions[1].defaultValues, (Texts{u"5", u"10"}));
}

TEST(CustomFunction, ReplacesTheReportsFunctionOfTheSameName) {
    MemoryReport report;
    RDFieldManager& fields = *report.getFieldManager();
    RDCustomFunctionFieldDefinition* old = nullptr;
    ASSERT_EQ(fields.createCustomFunction(u"Half", old), errors::none);
    old->setFormulaText(u"Function (numberVar x) x / 3", QVFormulaSyntax::varnock);
    // Knows the report's manager but is a local object, separate from the report's own `Half`. The
    // names differ in case to show that this doesn't keep them apart.
    RDCustomFunctionFieldDefinition fromOutside(&fields, u"HALF");
    fromOutside.setFormulaText(u"Function (numberVar x) x / 2", QVFormulaSyntax::varnock);
    fromOutside.setArgumentDescriptions({{u"the whole", {}}});
    // The same pointer comes back because the existing function is changed in place, so whoever
    // holds `old` sees the new formula. It keeps its own spelling of the name.
    EXPECT_EQ(fromOutside.cloneCustomFunction(), old);
    EXPECT_EQ(old->text(), u"Function (numberVar x) x / 2");
    EXPECT_EQ(old->storedName(), u"Half");
    // Stops the test on a wrong size, as the next lines index the first element. The name `x`
    // comes from the formula, the description from its position.
    ASSERT_EQ(old->argumentInfo().size(), 1u);
    EXPECT_EQ(old->argumentInfo()[0].name, u"x");
    EXPECT_EQ(old->argumentInfo()[0].description, u"the whole");
}

TEST(CustomFunction, ComesBackFromItsRecord) {
    RDCustomFunctionFieldDefinition saved(nullptr, u"Discount");
    RDCustomFunctionInfo info;
    info.repositoryReference = u"SCHEMA=\"repo://server/{12}\"";
    info.takenFromRepository = true;
    info.madeInReport = false;
    info.author = u"Ada";
    info.synopsis = u"Takes it off";
    info.argumentDescriptions = {{u"the sum", {}}, {u"in percent", {u"5", u"10"}}};
    saved.setInfo(info);

    // Cutting at the full body length keeps everything, so this load must return all of the
    // information.
    const CutRecord record(recordOf(saved));
    RDCustomFunctionFieldDefinition loaded;
    ASSERT_EQ(loadFrom(record.cutTo(record.bodyLength()), loaded), errors::none);
    EXPECT_EQ(loaded.getName(), u"Discount");
    EXPECT_EQ(loaded.info(), info);

    // Records of the first versions end after the formula, so the information about the function stays empty.
    for (std::size_t length = 0; length < record.bodyLength(); ++length) {
        RDCustomFunctionFieldDefinition oldest;
        // Lengths grow from 0, and cuts that end too early give an error and are passed over. The
        // first one that loads is the shortest acceptable record, and the loop stops there.
        if (loadFrom(record.cutTo(length), oldest)) continue;
        EXPECT_EQ(oldest.getName(), u"Discount");
        EXPECT_EQ(oldest.info(), RDCustomFunctionInfo());
        break;
    }
}

}  // namespace
}  // namespace varnock
