// Texts broken into lines. The engine that does it stands above the model, with the page formatter, and
// announces itself:
//   static const RDTextLayouterRegistration registration(layouter);
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/counted.h"

namespace varnock {

class CZDrawContext;
class RDTextContent;
class TslvStream;

class RDTextLayout : public Counted<RDTextLayout> {
public:
    virtual ~RDTextLayout() = default;

    // From the top to the baseline of the first line, in twips; 0 without lines.
    virtual LONG getFirstLineAscent() const = 0;
    // All lines, for formatted pages.
    virtual ErrorNumber writePageRecords(TslvStream& stream) const = 0;
};

class RDTextLayouter {
public:
    // On the device that the context measures for; the width is in twips.
    virtual ErrorNumber layout(const RDTextContent& content, CZDrawContext& context, LONG width,
                               CountedPtr<const RDTextLayout>& result) const = 0;

    // None in programs without a page formatter.
    static const RDTextLayouter* get() noexcept;

protected:
    ~RDTextLayouter() = default;
};

class RDTextLayouterRegistration {
public:
    explicit RDTextLayouterRegistration(const RDTextLayouter& layouter) noexcept;
    ~RDTextLayouterRegistration();
    RDTextLayouterRegistration(const RDTextLayouterRegistration&) = delete;
    RDTextLayouterRegistration& operator=(const RDTextLayouterRegistration&) = delete;

private:
    const RDTextLayouter* former_;
};

}  // namespace varnock
