// Answers several requests at once, each with a PDF in memory, within a time limit:
//
//     g++ -std=c++20 examples/service.cpp $(pkg-config --cflags --libs varnock) -o service
//     ./service sales.rpt 1 2 3
//
// The report is the one that docs/guide.md saves, with a parameter for the customer. This example writes each
// answer to a file.
#include <varnock.h>

#include <chrono>
#include <condition_variable>
#include <fstream>
#include <future>
#include <iostream>
#include <thread>

using namespace varnock::host;
using namespace std::chrono_literals;

namespace {

// Cancels the report's work when the time is up. Repeats this until it is destroyed, because a cancel doesn't
// affect work that begins later.
class TimeLimit {
public:
    TimeLimit(const Report& report, std::chrono::milliseconds limit)
        : thread_([report, limit](const std::stop_token& ended) {
              std::mutex lock;
              std::unique_lock hold(lock);
              std::condition_variable_any clock;
              const auto never = [] { return false; };
              clock.wait_for(hold, ended, limit, never);
              while (!ended.stop_requested()) {
                  report.CancelPrinting();
                  clock.wait_for(hold, ended, 50ms, never);
              }
          }) {}

private:
    std::jthread thread_;
};

// Returns the orders of a customer as a PDF. Opens a report for each call, because threads can't share one.
std::string pdfFor(const Application& application, const std::string& file, int customer) {
    const Report report = application.OpenReport(file);
    const TimeLimit limit(report, 10s);
    report.DiscardSavedData();
    report.ParameterFields()["Customer"].SetCurrentValue(customer);
    if (!report.GetNextRows(1, 1).RowN) throw std::runtime_error("There are no orders of this customer.");
    report.ExportOptions().FormatType(qvEFTPortableDocFormat);
    return report.PageEngine().CreatePageGenerator(arrayOf()).Export(qvUISafeArrayType).as<std::string>();
}

}  // namespace

int main(int count, char** arguments) {
    const Application application;  // one for the life of the process
    std::vector<std::future<std::string>> answers;
    for (int i = 2; i < count; ++i) {
        answers.push_back(std::async(std::launch::async, [&application, arguments, i] {
            return pdfFor(application, arguments[1], std::stoi(arguments[i]));
        }));
    }
    for (std::size_t i = 0; i < answers.size(); ++i) {
        const std::string customer = arguments[i + 2];
        try {
            const std::string pdf = answers[i].get();
            std::ofstream("customer" + customer + ".pdf") << pdf;
        } catch (const std::exception& error) {  // such as varnock::host::Error
            std::cerr << "Customer " << customer << ": " << error.what() << '\n';
        }
    }
}
