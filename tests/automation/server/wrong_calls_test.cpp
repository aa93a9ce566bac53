// Host code that must not compile, and what the compiler says of it.
#include <sstream>

#include "host_commands.h"
#include "support/host_report.h"

namespace varnock {
namespace {

TEST(WrongCalls, DoNotCompileAndTheErrorNamesTheMember) {
    const struct {
        const char* code;
        const char* named;  // a part of the error message; none if the code must compile
    } cases[] = {
        {R"(section.Suppress(true).Name("Top"))", nullptr},
        {R"(section.Suppress("no"))", "Section::Suppress("},
        {R"(section.Suppress(1))", "Section::Suppress("},
        {R"(section.AddFieldObject("{Orders.Id}"))", "Section::AddFieldObject("},
        {R"(section.AddFieldObject('x', 0, 0))", "Section::AddFieldObject("},
        {R"(section.AddTextObject("Total", "0", 0))", "Section::AddTextObject("},
        {R"(section.Name(5))", "Section::Name("},
        {R"(report.PaperSize(qvLandscape))", "Report::PaperSize("},
        {R"(report.PaperSize(9))", "Report::PaperSize("},
        {R"(report.AddGroup(0, 5, qvGCAnyValue, qvAscendingOrder))", "Report::AddGroup("},
        {R"(report.AddGroup(0, "{Orders.Id}", qvGCAnyValue))", "Report::AddGroup("},
        {R"(report.Database().Links().Delete(report))", "TableLinks::Delete("},
        {R"(report.Secions())", "Secions"},
        {R"((void)report.BeforeFormatPage([](std::string) {}))", "BeforeFormatPage(Handler"},
        {R"((void)report.NoData([](bool& cancel) { cancel = true; }))", nullptr},
        {R"((void)section.format([](const FormattingInfo& info) { info.IsEndOfGroup(); }))", nullptr},
        {R"(Section())", "Section(std::nullptr_t"},
        {R"({ const Section other = report; })", "Section"},
        {R"(report.Sections()[1].Height(400))", nullptr},
    };
    std::string source =
        "#include <varnock.h>\nusing namespace varnock::host;\nvoid use(Report report, Section section) {\n";
    for (const auto& one : cases) source += std::string(one.code) + ";\n";
    const TempFolder folder;
    folder.write("host.cpp", source + "}\n");
    const std::string said =
        tryShell(HOST_COMPILER " -std=c++20 -fsyntax-only -fmax-errors=0 -I" PROJECT_IN_SHELL
                               "/include -I" PROJECT_IN_SHELL "/src -I" PROJECT_BUILD "/interfaces/src " +
                 folder.path("host.cpp"))
            .text;
    for (const auto& one : cases) {
        const std::string place = "host.cpp:" + std::to_string(4 + (&one - cases)) + ":";
        // The error message of this case, with the notes that follow it.
        std::string error;
        bool isOfCase = false;
        std::istringstream lines(said);
        for (std::string line; std::getline(lines, line);) {
            if (line.find(" error: ") != line.npos) isOfCase = line.find(place) != line.npos;
            if (isOfCase) error += line + '\n';
        }
        if (one.named) {
            EXPECT_THAT(error, testing::HasSubstr(one.named)) << one.code;
        } else {
            EXPECT_EQ(error, "") << one.code;
        }
    }
}

}  // namespace
}  // namespace varnock
