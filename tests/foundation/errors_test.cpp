/*
 * Checks how the last error is recorded, described, thrown and kept apart for threads. setError
 * either puts a record on top of the chain it names as its cause or begins a new chain, and the
 * tests read the result through chain(). guarded turns an exception into such a record and returns
 * its code, while throwCurrentError goes the other way. Threads without a context share one chain,
 * so the fixture clears it before and after each test.
 */
#include <gtest/gtest.h>

#include <thread>

#include "foundation/errors/error_description.h"
#include "foundation/threads/thread_context.h"
#include "support/text.h"

namespace varnock {

namespace {

struct Errors : testing::Test {
    Errors() { clearCurrentError(); }
    // Ends the per-thread mode as well, so that neither it nor an error reaches the next test.
    ~Errors() override {
        clearCurrentError();
        setPerThreadMode(false);
    }

    // Returns the codes of the thread's last error and its causes, the newest first.
    static std::vector<LONG> chain() {
        std::vector<LONG> codes;
        for (CZErrorInfoPtr error = getCurrentError(); error; error = error->cause()) {
            codes.push_back(error->code().value());
        }
        return codes;
    }
};

using Codes = std::vector<LONG>;

// Throws a copy of the argument with its exact static type inside guarded, and returns the code
// that it was turned into.
template <class Thrown>
ErrorNumber thrown(Thrown exception) {
    return guarded([&] { throw exception; });
}

}  // namespace

TEST_F(Errors, FormAChainFromTheNewestToTheFirstCause) {
    // No record with the code 29010 exists yet, so one is made as the cause, below the new 29000.
    EXPECT_EQ(setError(29000, 29010, u"x"), 29000);
    EXPECT_EQ(chain(), (Codes{29000, 29010}));
    // The cause 29000 is the current error, so the new record goes on top of the whole chain
    // instead of replacing it.
    setError(30000, 29000).ignore();
    EXPECT_EQ(chain(), (Codes{30000, 29000, 29010}));
    EXPECT_TRUE(getCurrentError()->hasCode(29010));
    EXPECT_EQ(getCurrentError()->rootCode(), 29010);
    setError(30001).ignore();
    EXPECT_EQ(chain(), (Codes{30001})) << "an error without a cause must begin a new chain";
    // The current error already has this code, so nothing is added.
    ensureCurrentError(30001);
    EXPECT_EQ(chain(), (Codes{30001}));

    // Alternates between 30001 and 30002. Since the code differs from the current one in each
    // round but the first, the chain keeps growing.
    for (int i = 0; i < 200000; ++i) ensureCurrentError(30001 + i % 2);
    clearCurrentError();
    EXPECT_EQ(chain(), Codes()) << "clearing a long chain must not overflow the stack";
}

TEST_F(Errors, TakeTheirMessageFromTheInnermostRecordThatHasOne) {
    CString text;
    thrown(COleException(makeResult(0x80030005))).ignore();
    EXPECT_EQ(getCurrentError()->detail(), u"OLE Error 0x80030005");
    EXPECT_EQ(getErrorMessageText(getCurrentError(), text), errors::oleFailed);
    EXPECT_EQ(text, u"");
    // The chain is now notSupported, fileNotFound, oleFailed. The innermost record has a detail
    // but gives no message, so the text must come from fileNotFound, together with that record's
    // own detail.
    setErrorWithCause(errors::fileNotFound, getCurrentError(), u"a.rpt").ignore();
    setErrorWithCause(errors::notSupported, getCurrentError()).ignore();
    EXPECT_EQ(getErrorMessageText(getCurrentError(), text), errors::fileNotFound);
    EXPECT_EQ(text, u"File not found.\nDetails: a.rpt");
}

TEST_F(Errors, AreDescribedEvenWithoutAMessage) {
    // The error was set just before, so ensureCurrentError only returns the existing chain.
    const auto described = [](ErrorNumber error) { return describeError(*ensureCurrentError(error)); };
    EXPECT_EQ(described(setError(30085, setError(errors::diskFull))), u"Disk full.");
    EXPECT_EQ(described(setError(30081, setError(errors::moduleUnusable, errors::none, u"x7fpdf"))),
              u"A module of the library is missing or can't be used.\nDetails: x7fpdf");
    // Neither code has a message, so a general sentence lists the codes, the newest first.
    EXPECT_EQ(described(setError(20000, setError(20001))),
              u"The operation failed.\nDetails: error 20000, error 20001");
}

TEST_F(Errors, BecomeExceptionsAndBack) {
    using File = CFileException::Cause;
    using Archive = CArchiveException::Cause;
    setError(30000).ignore();
    EXPECT_EQ(thrown(CFileException(File::fileNotFound)), errors::fileNotFound);
    // The exception begins a new chain, so the 30000 set before is gone.
    EXPECT_EQ(chain(), (Codes{14531}));
    EXPECT_EQ(thrown(CArchiveException(Archive::endOfFile)), 14660);
    EXPECT_THROW(throwCurrentError(), CArchiveException);
    EXPECT_EQ(thrown(CNotSupportedException()), errors::notImplemented);
    EXPECT_EQ(thrown(CResourceException()), errors::resourcesExhausted);
    EXPECT_EQ(thrown(std::bad_alloc()), errors::memoryFull);
    EXPECT_EQ(thrown(7), errors::notSupported) << "an unknown exception must not become a success";

    EXPECT_THROW(throwErrorCode(errors::noMoreFiles), CFileException);
    // Memory exhaustion decides the type of the exception even if it is only the cause of another
    // error.
    setError(30000, errors::memoryFull).ignore();
    EXPECT_THROW(throwCurrentError(), CMemoryException);
    clearCurrentError();
    setError(30000, 29000).ignore();
    EXPECT_EQ(guarded(throwCurrentError), 30000);
    EXPECT_EQ(chain(), (Codes{30000, 29000})) << "other errors must keep their causes";

    EXPECT_EQ(hresultToErrorCode(S_OK), errors::none);
    // COM counts 1 as a success, but only S_OK may become errors::none here.
    EXPECT_EQ(hresultToErrorCode(1), errors::notSupported);
    EXPECT_EQ(hresultToErrorCode(E_OUTOFMEMORY), errors::memoryFull);
}

TEST_F(Errors, AreSeparateForThreadsWithAContext) {
    setError(30000).ignore();
    std::thread([&] {
        EXPECT_EQ(chain(), (Codes{30000})) << "threads without a context share the last error";
        ASSERT_TRUE(initPerThread());
        EXPECT_EQ(chain(), Codes());
        setError(29000).ignore();
        // A second call succeeds too and starts again without an error.
        EXPECT_TRUE(initPerThread());
        EXPECT_EQ(chain(), Codes());
        setError(29000).ignore();
        uninitPerThread();
        setPerThreadMode(true);
        // In this mode a thread without a context still gets the code back, but nothing is
        // recorded.
        EXPECT_EQ(setError(29000), 29000);
        EXPECT_EQ(chain(), Codes());
        setPerThreadMode(false);
    }).join();
    EXPECT_EQ(chain(), (Codes{30000}));
}

TEST_F(Errors, ShareTheirContextWithOtherObjectsOfTheThread) {
    // Static, because the destructors of local classes can't use the function's automatic
    // variables.
    static std::string ended;
    struct First {
        ~First() { ended += '1'; }
    };
    struct Second {
        ~Second() { ended += '2'; }
    };
    std::thread([] {
        initPerThread();
        CZThreadContext* context = getAppThreadContext();
        bool created = false;
        First& first = context->owned<First>(&created);
        EXPECT_TRUE(created);
        context->owned<Second>();
        EXPECT_EQ(&context->owned<First>(&created), &first);
        EXPECT_FALSE(created);
    }).join();
    EXPECT_EQ(ended, "21") << "objects must end with their thread, the newest first";
}

}  // namespace varnock
