// Fields in the oldest report files.
#include <gtest/gtest.h>

#include <functional>

#include "fields/definitions/group_name_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/summary_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "support/text.h"

namespace varnock {
namespace {

// Written twice in an archive: as the version of the common part and as the version that opens a
// kind's own part. The two are separate, so a test can raise the second and leave the first alone.
constexpr WORD firstVersion = 0x0500;

// Fixture that builds an archive in memory and reads it straight back, so no stored sample files
// are needed.
class ArchivedFields : public testing::Test {
protected:
    // Loads the field from an archive with the part that all kinds have in common, followed by what
    // `writeOwn` writes.
    ErrorNumber load(RDFieldDefinition& field, ValueType type,
                     const std::function<void(CArchive&)>& writeOwn) {
        CZMemoryFile file;
        CArchive out(file.getFile(), CArchive::Mode::store);
        // Reading takes the values in sequence without any tags, so the order and width of these
        // writes are the format. A value added or left out here would shift whatever `writeOwn`
        // writes.
        out.writeValue(firstVersion);
        out.writeString(u"Name");
        out.writeValue(static_cast<WORD>(type));
        out.writeValue(WORD{8});
        out.WriteObject(nullptr);
        out.writeString(u"");
        writeOwn(out);
        out.close();
        // The archive is closed before the rewind, since writing leaves the file at its end and
        // reading must start at its first byte. EXPECT is used because ASSERT returns without a
        // value, which doesn't compile in a function that returns an error number.
        EXPECT_EQ(file.seekToBegin(), errors::none);
        CArchive in(file.getFile(), CArchive::Mode::load);
        return field.loadArchive(in);
    }
};

TEST_F(ArchivedFields, AreReadForSpecialFieldsGroupNamesAndSummaries) {
    RDSpecialVarFieldDefinition variable;
    ASSERT_EQ(load(variable, ValueType::int32u,
                   [](CArchive& out) {
                       out.writeValue(firstVersion);
                       out.writeValue(WORD{7});
                   }),
              errors::none);
    EXPECT_EQ(variable.getSpecialVarType(), QVSpecialVarType::pageNumber);

    RDGroupNameFieldDefinition group;
    ASSERT_EQ(load(group, ValueType::string,
                   [](CArchive& out) {
                       // The group number 0x0102 has two different bytes, so reading them in the
                       // wrong order would give 0x0201 and fail below.
                       for (const WORD value : {firstVersion, WORD{2}, WORD{0x0102}}) out.writeValue(value);
                       out.writeString(u"");
                   }),
              errors::none);
    EXPECT_TRUE(group.isRowGroup());
    EXPECT_EQ(group.getGroupNumber(), 0x0102);

    RDSummaryFieldDefinition summary;
    const auto writeSummary = [](WORD version) {
        // The version is captured by value because the returned lambda runs inside `load`, after
        // `writeSummary` has returned and its parameter may be gone.
        return [version](CArchive& out) {
            out.writeValue(version);
            for (int i = 0; i < 3; ++i) out.WriteObject(nullptr);
            out.writeValue(WORD{6});
            out.writeValue(WORD{0});
        };
    };
    ASSERT_EQ(load(summary, ValueType::int32s, writeSummary(firstVersion)), errors::none);
    EXPECT_EQ(summary.operation(), QVSummaryType::count);
    // Same bytes as in the load above except for the version, 0x0501. Parameters accept that
    // number, but summaries have to refuse it.
    EXPECT_EQ(load(summary, ValueType::int32s, writeSummary(firstVersion + 1)), errors::wrongVersion);
}

// Each row gives a version and what must be read from it. An empty `error` means success, and
// 0x0504 is the first version that has to be refused.
TEST_F(ArchivedFields, ParametersHaveMoreOptionsInLaterVersions) {
    const struct {
        WORD version;
        std::vector<double> defaultValues;
        bool disallowsEditing;
        ErrorNumber error;
    } cases[]{
        {0x0500, {500}, false, {}},
        {0x0501, {500, 700}, false, {}},
        {0x0502, {500, 700}, true, {}},
        {0x0503, {500, 700}, true, {}},
        {0x0504, {}, false, errors::wrongVersion},
    };
    for (const auto& expected : cases) {
        // The version is printed in decimal when a check fails: 1282 stands for 0x0502.
        SCOPED_TRACE(expected.version);
        RDPromptingVarFieldDefinition parameter;
        const auto write = [&](CArchive& out) {
            out.writeValue(expected.version);
            out.writeValue(WORD{3});
            out.writeString(u"How many?");
            out.writeValue(WORD{0});
            out.WriteObject(nullptr);
            out.writeValue(static_cast<WORD>(ValueType::number));
            // From 0x0501 on a count precedes the default values: 3 for 500, 700 and the missing
            // one. Version 0x0500 has no count and holds exactly one value, which is why its row
            // lists just 500.
            if (expected.version > 0x0500) out.writeValue(WORD{3});
            for (const double value : expected.defaultValues) {
                out.writeValue(WORD{8});
                out.writeValue(value);
            }
            // A present value is a word followed by the double, a missing one is a lone 0. It is
            // counted but yields no default value, so a count of 3 leads to two values.
            if (expected.version > 0x0500) out.writeValue(WORD{0});  // a missing value
            // This last word exists from 0x0502 on and must turn `disallowEditing` on. In the two
            // versions before it the option stays false.
            if (expected.version > 0x0501) out.writeValue(WORD{1});
        };
        ASSERT_EQ(load(parameter, ValueType::number, write), expected.error);
        if (expected.error) continue;
        std::vector<double> values;
        for (const ParameterValue& one : parameter.defaultValues()) {
            // The cast isn't checked; it holds because the parameter was written with the type
            // `number`, whose values are doubles.
            values.push_back(*static_cast<const double*>(one.value.get()));
        }
        EXPECT_EQ(values, expected.defaultValues);
        EXPECT_EQ(parameter.parameterNumber(), 3);
        EXPECT_EQ(parameter.options().disallowEditing, expected.disallowsEditing);
        EXPECT_EQ(parameter.options().promptText, u"How many?");
    }
}

}  // namespace
}  // namespace varnock
