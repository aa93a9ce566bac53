// Sample reports as people design them, each with an SQL query for the rows that it must show.
#pragma once

#include "support/host_report.h"

namespace varnock {

class Gallery : public HostTest {
public:
    struct Sample {
        const char* name;
        host::Report (Gallery::*make)() const;
        // the query for the expected rows, in the order of the pages, which may have other rows between them
        std::string rows;
        int pages;

        friend void PrintTo(const Sample& sample, std::ostream* out) { *out << sample.name; }
    };
    static const std::vector<Sample>& samples();

protected:
    Gallery();

private:
    host::Report titled(const char* title, std::initializer_list<const char*> tables) const;

    host::Report invoices() const;
    host::Report labels() const;
    host::Report topFive() const;
    host::Report ledger() const;
    host::Report monthsByProduct() const;
    host::Report masterAndDetail() const;
    host::Report staff() const;
    host::Report scripts() const;
    host::Report noRows() const;
    // --- first_look.cpp
    host::Report checkList() const;
    host::Report framedLabels() const;
    host::Report letters() const;
    host::Report datesAndNumbers() const;
};

}  // namespace varnock
