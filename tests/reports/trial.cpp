#include "reports/trial.h"

namespace varnock::reports {

using namespace host;

AddTable Trial::tables() const {
    return [file = folder.path("rows.db")](DatabaseTables to, const char* table) { to.Add(file, table); };
}

Report Trial::report() const {
    return Building(design, tables()).whole();
}

void Trial::giveParameters(Report to) {
    for (const ParameterFieldDefinition parameter : to.ParameterFields())
        if (!parameter.IsCurrentValueSet()) parameter.SetCurrentValue(5);
}

std::string Trial::exported(Report what, QVExportFormatType format) const {
    const std::string file = folder.path("exported");
    std::filesystem::remove(file);
    giveParameters(what);
    what.ExportOptions()
        .FormatType(format)
        .DestinationType(qvEDTDiskFile)
        .DiskFileName(file)
        .XMLFileName(file)
        .HTMLFileName(file);
    what.Export(false);
    return folder.read("exported");
}

Trial::Print Trial::print(Report what) {
    history += "print; ";
    Print print{figuresOfXml(exported(what, qvEFTXML)), figuresOfPages(exported(what, qvEFTHTML40))};
    if (what.ReportAlerts().Count() > 0)
        print.records[alertNumber] = {std::to_string(what.ReportAlerts()[1].AlertInstances().Count())};
    return print;
}

void expectSame(const std::string& what, const Figures& shown, const Figures& expected) {
    for (int number = alertNumber; number < 130; ++number) {
        const auto valuesIn = [&](const Figures& figures) {
            const auto found = figures.find(number);
            return found == figures.end() ? std::vector<std::string>() : found->second;
        };
        if (valuesIn(shown) != valuesIn(expected))
            throw std::runtime_error(
                what +
                (number == alertNumber ? " (number of alerts)\n"
                                       : "\nfigure F" + std::to_string(number) + " shows\n") +
                written(valuesIn(shown)) + "\ninstead of\n" + written(valuesIn(expected)));
    }
}

void expectSame(const std::string& what, const Trial::Print& shown, const Trial::Print& expected) {
    expectSame(what, shown.records, expected.records);
    expectSame(what, shown.pages, expected.pages);
}

Report reopened(const Trial& trial, Report what) {
    const std::string file = trial.folder.path("saved.rpt");
    what.Save(file);
    return Application().OpenReport(file, qvOpenReportByTempCopy).DisplayProgressDialog(false);
}

void forReportAndSubreports(Report report, const std::function<void(Report)>& visit) {
    visit(report);
    for (const Section section : report.Sections()) {
        for (const Object object : section.ReportObjects()) {
            if (object.as<ReportObject>().Kind() == qvSubreportObject)
                visit(object.as<SubreportObject>().OpenSubreport());
        }
    }
}

Figures withoutCounts(const Design& design, Figures figures) {
    design.forEachFigure([&](const Figure& figure, int number) {
        if (!named(columns, figure.of).sql) figures.erase(number);
    });
    return figures;
}

void expectSameButCounts(const Design& design, const std::string& what, const Trial::Print& shown,
                         const Trial::Print& expected) {
    expectSame(what, withoutCounts(design, shown.records), withoutCounts(design, expected.records));
    expectSame(what, withoutCounts(design, shown.pages), withoutCounts(design, expected.pages));
}

}  // namespace varnock::reports
