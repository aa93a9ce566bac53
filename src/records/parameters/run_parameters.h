// The parameters of one run of a report: a set for the document and one for each of its subreports.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/objects/dependants.h"
#include "records/parameters/source_parameters.h"

namespace varnock {

// How parameters are brought in line with their report.
struct ParameterDemands {
    // Missing values are asked for. Where nobody is there, that is userCancelled with the cause nobodyToAsk.
    bool requireValues = false;
    // Only missing values of stored procedures are asked for.
    bool storedProceduresOnly = false;
    // Their values are offered to the user again.
    const DSReportParameters* previous = nullptr;
};

namespace errors {
inline constexpr ErrorNumber nobodyToAsk{29799};
inline constexpr ErrorNumber parameterWithoutValue{4391};
}  // namespace errors

// Nobody is there without a view, and when it is lost before the user has answered.
enum class PromptAnswer { given, cancelled, nobodyThere };

// Asks the user for the values of parameters.
class ParameterPrompter {
public:
    // Fills the sets in `values`.
    virtual PromptAnswer collectValues(DataDocument& document,
                                       const DSDataSourceParameters::PromptList& values, bool checkLinks,
                                       const DSReportParameters* previous) = 0;
    // False while nobody is there.
    virtual bool canAsk() const = 0;

protected:
    ~ParameterPrompter() = default;
};

// For all documents. It must outlive its use.
void setUsualParameterPrompter(ParameterPrompter* prompter) noexcept;
// False for a parameter that its author keeps from users.
bool isPromptedFor(const DSPromptingVarValue& value);
// The text says which parameter it is, and of which subreport.
ErrorNumber refuseMissingValue(const DSPromptingVarValue& value,
                               ErrorNumber code = errors::parameterWithoutValue, CZErrorInfoPtr cause = {});

class DSReportParameters final : public CZObjectWithDependencies, public ReportParameters {
public:
    // Without sets until they are updated.
    explicit DSReportParameters(DataDocument* document = nullptr);
    // With a serial number of its own.
    DSReportParameters(const DSReportParameters& other);
    DSReportParameters& operator=(const DSReportParameters&) = delete;
    ~DSReportParameters() override;
    static ErrorNumber create(DataDocument& document, ParameterDemands demands,
                              std::unique_ptr<DSReportParameters>& parameters);

    // None once the document has ended.
    DataDocument* document() const noexcept;
    WORD serialNumber() const noexcept { return serialNumber_; }
    // Files have it; here it is only compared and saved.
    bool option = false;
    // A viewer has opened a subreport for one record: a run beside the one that prints the subreport alone.
    bool isOfOneRecord = false;

    const std::vector<std::unique_ptr<DSDataSourceParameters>>& sets() const noexcept { return sets_; }
    DSDataSourceParameters* findParameterSet(const RDReportDocument* document) const;
    // That of the parameters' own document.
    DSDataSourceParameters* ownSet() const;
    // A copy, in the place of the set of the same document.
    void replaceParameterSet(const DSDataSourceParameters& set);
    void takeGivenValues(const DSDataSourceParameters& set);
    bool hasAnySelection() const;

    bool isComplete(bool requireValues) const;
    ErrorNumber update(ParameterDemands demands);
    // For a run that is about to begin: fails where a value was withdrawn.
    ErrorNumber begin() const;
    bool isEqual(const CZObject& other) const override;

    // --- For the report, when it verifies its database.
    using CZObjectWithDependencies::update;
    ErrorNumber update() override;
    ErrorNumber syncWithParameterFields() override;
    ErrorNumber collectValues(const RDReportDocument& document,
                              std::unique_ptr<ReportParameterValues>& values) override;

    ErrorNumber save(TslvStream& stream) const override;
    static ErrorNumber createFromStream(TslvStream& stream, std::unique_ptr<DSReportParameters>& parameters);
    ErrorNumber loadArchive(CArchive& archive) override;
    // None where the archive has none.
    static ErrorNumber readFromArchive(CArchive& archive, std::unique_ptr<DSReportParameters>& parameters);

private:
    // The own one first.
    std::vector<DataDocument*> documents() const;
    ErrorNumber promptFor(DSDataSourceParameters::PromptList& missing, ParameterDemands demands);
    void takeSerialNumber(WORD loaded);
    void fields(RecordFields& record);

    std::weak_ptr<DataDocument*> document_;
    std::vector<std::unique_ptr<DSDataSourceParameters>> sets_;
    WORD serialNumber_;
};

}  // namespace varnock
