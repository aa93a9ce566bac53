// Reports as people write them, each with what SQL says that it must show.
#pragma once

#include "support/host_report.h"

namespace varnock {

class Gallery : public HostTest {
public:
    struct Sample {
        const char* name;
        Ref<IReport> (Gallery::*make)() const;
        // Rows of the pages, in their order; others may stand between them.
        std::string rows;
        int pages;

        friend void PrintTo(const Sample& sample, std::ostream* out) { *out << sample.name; }
    };
    static const std::vector<Sample>& samples();

protected:
    Gallery();

private:
    Ref<IReport> titled(const char* title, std::initializer_list<const char*> tables) const;

    Ref<IReport> invoices() const;
    Ref<IReport> labels() const;
    Ref<IReport> topFive() const;
    Ref<IReport> ledger() const;
    Ref<IReport> monthsByProduct() const;
    Ref<IReport> masterAndDetail() const;
    Ref<IReport> staff() const;
    Ref<IReport> scripts() const;
    Ref<IReport> noRows() const;
};

}  // namespace varnock
