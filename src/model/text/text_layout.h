// The division of texts into lines. The layout engine belongs to the page formatter, a higher layer, so it
// registers itself here:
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

    // Returns the distance from the top to the baseline of the first line in twips, or 0 if there are no
    // lines.
    virtual LONG getFirstLineAscent() const = 0;
    // Writes all lines as records of a formatted page.
    virtual ErrorNumber writePageRecords(TslvStream& stream) const = 0;
};

class RDTextLayouter {
public:
    // Breaks a text into lines of the given width in twips, with the font measures of the context's device.
    virtual ErrorNumber layout(const RDTextContent& content, CZDrawContext& context, LONG width,
                               CountedPtr<const RDTextLayout>& result) const = 0;

    // Returns null in programs without a page formatter.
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
