// The parameters of one run of a report: a set for the document and one for each of its subreports.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/objects/dependants.h"
#include "records/parameters/source_parameters.h"

namespace varnock {

// Options for updating parameters after changes of the report's parameter fields.
struct ParameterDemands {
    // Whether the user is asked for missing values. If there is no user to ask, the update fails with
    // userCancelled, whose cause is nobodyToAsk.
    bool requireValues = false;
    // Whether the user is asked only for missing values of stored procedures.
    bool storedProceduresOnly = false;
    // Earlier parameters whose values are offered to the user again, or null.
    const DSReportParameters* previous = nullptr;
};

namespace errors {
inline constexpr ErrorNumber nobodyToAsk{29799};
inline constexpr ErrorNumber parameterWithoutValue{4391};
}  // namespace errors

// `nobodyThere` means that no dialog could be shown, or that it was lost before the user answered.
enum class PromptAnswer { given, cancelled, nobodyThere };

// The interface that asks the user for parameter values.
class ParameterPrompter {
public:
    // Stores the user's answers in `values`.
    virtual PromptAnswer collectValues(DataDocument& document,
                                       const DSDataSourceParameters::PromptList& values, bool checkLinks,
                                       const DSReportParameters* previous) = 0;
    // Whether a dialog can be shown to a user.
    virtual bool canAsk() const = 0;

protected:
    ~ParameterPrompter() = default;
};

// Sets the prompter for all documents. It must exist until another one is set.
void setParameterPrompter(ParameterPrompter* prompter) noexcept;
// Whether users are asked for the value. They aren't if `ParameterOptions::madeForLink` is 1, as for
// parameters that were made for a subreport link.
bool isPromptedFor(const DSPromptingVarValue& value);
// Returns an error whose text names the parameter and, for a parameter of a subreport, also the subreport.
ErrorNumber refuseMissingValue(const DSPromptingVarValue& value,
                               ErrorNumber code = errors::parameterWithoutValue, CZErrorInfoPtr cause = {});

class DSReportParameters final : public CZObjectWithDependencies, public ReportParameters {
public:
    // Has no parameter sets until `update` is called.
    explicit DSReportParameters(DataDocument* document = nullptr);
    // Copies the parameter sets, but gets a new serial number.
    DSReportParameters(const DSReportParameters& other);
    DSReportParameters& operator=(const DSReportParameters&) = delete;
    ~DSReportParameters() override;
    static ErrorNumber create(DataDocument& document, ParameterDemands demands,
                              std::unique_ptr<DSReportParameters>& parameters);

    // Returns null once the document has been deleted.
    DataDocument* document() const noexcept;
    WORD serialNumber() const noexcept { return serialNumber_; }
    // A flag from files, which is only compared and saved.
    bool option = false;
    // Whether these are the parameters of a subreport that a viewer has opened at one record of the main
    // report. They aren't used to print the subreport by itself.
    bool isOfOneRecord = false;

    const std::vector<std::unique_ptr<DSDataSourceParameters>>& sets() const noexcept { return sets_; }
    DSDataSourceParameters* findParameterSet(const RDReportDocument* document) const;
    // Returns the parameter set of the document to which these parameters belong.
    DSDataSourceParameters* ownSet() const;
    // Copies `set`. The copy replaces the existing set of the same document.
    void replaceParameterSet(const DSDataSourceParameters& set);
    void copyGivenValues(const DSDataSourceParameters& set);
    bool hasAnySelection() const;

    bool isComplete(bool requireValues) const;
    ErrorNumber update(ParameterDemands demands);
    // Must be called before a run. Fails if a subreport needs a value that was deleted because the host has
    // changed the main report's parameter of the same name.
    ErrorNumber begin() const;
    bool isEqual(const CZObject& other) const override;

    // --- Called by the report when it verifies its database.
    using CZObjectWithDependencies::update;
    ErrorNumber update() override;
    ErrorNumber syncWithParameterFields() override;
    ErrorNumber collectValues(const RDReportDocument& document,
                              std::unique_ptr<ReportParameterValues>& values) override;

    ErrorNumber save(TslvStream& stream) const override;
    static ErrorNumber createFromStream(TslvStream& stream, std::unique_ptr<DSReportParameters>& parameters);
    ErrorNumber loadArchive(CArchive& archive) override;
    // `parameters` becomes null if the archive has none.
    static ErrorNumber readFromArchive(CArchive& archive, std::unique_ptr<DSReportParameters>& parameters);

private:
    // Returns the parameters' document, followed by its subreports.
    std::vector<DataDocument*> documents() const;
    ErrorNumber promptFor(DSDataSourceParameters::PromptList& missing, ParameterDemands demands);
    void takeSerialNumber(WORD loaded);
    void fields(RecordFields& record);

    std::weak_ptr<DataDocument*> document_;
    std::vector<std::unique_ptr<DSDataSourceParameters>> sets_;
    WORD serialNumber_;
};

}  // namespace varnock
