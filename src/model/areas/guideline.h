// Guidelines: lines in the layout at which report objects are aligned.
//
// Horizontal guidelines belong to the vertical ruler of a section. Vertical guidelines belong to the report's
// horizontal ruler, and run through all sections.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "foundation/objects/object_root.h"
#include "platform/base/types.h"

namespace varnock {

class LogicalFont;
class RDGuideline;
class RDHorizontalRulerDefinition;
class RDReportDefinition;
class RDReportObject;
class RDSection;
class RDVerticalRulerDefinition;
class RecordFields;

// Whether the object is aligned by its baseline: a field or text that isn't placed by a grid.
bool hasBaseline(const RDReportObject& object);
// Returns the distance of the baseline from the object's top. Objects without text use their lower edge.
LONG baselineOffset(const RDReportObject& object);

// Which part of the object lies on the guideline.
enum class HorizontalAnchor : LONG { left = 0, right = 1, centre = 2 };
enum class VerticalAnchor : LONG { top = 0, bottom = 1, middle = 2, baseline = 3 };

// The connection of an object to a guideline. The guideline owns the connection, which is deleted with either
// of them.
class RDConnection : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDConnection)

    RDConnection() = default;
    RDConnection(RDReportObject& object, HorizontalAnchor horizontal, VerticalAnchor vertical);
    ~RDConnection() override;
    RDConnection(const RDConnection&) = delete;
    RDConnection& operator=(const RDConnection&) = delete;

    RDReportObject* object() const noexcept { return object_; }
    void setObject(RDReportObject* object);
    RDGuideline* guideline() const noexcept { return guideline_; }
    HorizontalAnchor horizontalAnchor() const noexcept { return horizontalAnchor_; }
    VerticalAnchor verticalAnchor() const noexcept { return verticalAnchor_; }
    // Makes the guideline delete this connection. Without a guideline, the connection only loses its object.
    void disconnect();

    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    friend class RDGuideline;

    RDReportObject* object_ = nullptr;
    RDGuideline* guideline_ = nullptr;
    HorizontalAnchor horizontalAnchor_ = HorizontalAnchor::centre;
    VerticalAnchor verticalAnchor_ = VerticalAnchor::middle;
    LONG offsets_[2] = {};  // saved, but not used
};

class RDGuidelineConnection : public RDConnection {
    VARNOCK_RUNTIME_CLASS(RDGuidelineConnection)

    using RDConnection::RDConnection;
    ErrorNumber loadArchive(CArchive& archive) override;
};

class RDGuideline : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDGuideline)

    virtual bool isHorizontal() const = 0;
    virtual RDReportDefinition* getReportDefinition() const = 0;
    virtual RDSection* getSection() const { return nullptr; }
    // In twips, from the top of the section or from the left margin.
    LONG position() const noexcept { return position_; }
    // Doesn't move any objects.
    void setPosition(LONG position) noexcept { position_ = position; }

    const std::vector<std::unique_ptr<RDGuidelineConnection>>& connections() const noexcept {
        return connections_;
    }
    void connect(RDReportObject& object, HorizontalAnchor horizontal, VerticalAnchor vertical);
    void disconnect(RDConnection& connection);

    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    // `baseFields` reads or writes the position and the number of connections, `connectionFields` the
    // connections.
    void baseFields(RecordFields& record, WORD& connectionCount);
    void connectionFields(RecordFields& record, WORD connectionCount);

private:
    LONG position_ = 0;
    std::vector<std::unique_ptr<RDGuidelineConnection>> connections_;
};

class RDVerticalGuideline : public RDGuideline {
    VARNOCK_RUNTIME_CLASS(RDVerticalGuideline)

    explicit RDVerticalGuideline(RDHorizontalRulerDefinition* ruler = nullptr) : ruler_(ruler) {}

    bool isHorizontal() const override { return false; }
    RDReportDefinition* getReportDefinition() const override;
    void setRuler(RDHorizontalRulerDefinition* ruler) noexcept { ruler_ = ruler; }

    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    RDHorizontalRulerDefinition* ruler_;
};

// A guideline at which texts are aligned by their baselines. Its extents are the room that they need above
// and below.
class RDHorizontalGuideline : public RDGuideline {
    VARNOCK_RUNTIME_CLASS(RDHorizontalGuideline)

    explicit RDHorizontalGuideline(RDVerticalRulerDefinition* ruler = nullptr) : ruler_(ruler) {}

    bool isHorizontal() const override { return true; }
    RDReportDefinition* getReportDefinition() const override;
    RDSection* getSection() const override;
    void setRuler(RDVerticalRulerDefinition* ruler) noexcept { ruler_ = ruler; }

    // Extents that were set explicitly; 0 for what the objects need.
    LONG fixedExtentAbove = 0;
    LONG fixedExtentBelow = 0;
    LONG getExtentAbove() const;
    LONG getExtentBelow() const;
    // Return the measures of a line in the report's default font.
    LONG getDefaultAscent() const;
    LONG getDefaultDescent() const;
    LONG getLineHeight() const;

    // Return the distance from the guideline above, or from the section's top: `getSpacing` the current one,
    // `getLineSpacing` the one that the objects need.
    LONG getSpacing() const;
    LONG getLineSpacing() const;
    // Sets the distance from the guideline above, by moving this guideline and everything below it. Locates
    // `movedObject` by `movedBaseline`, the distance of its former baseline from its top.
    void setSpacing(LONG spacing, const RDReportObject* movedObject = nullptr, LONG movedBaseline = 0);
    // Sets the spacing to `above` plus `below`, by default what the objects need. Returns true if the
    // guideline has moved.
    bool resizeToRequiredHeight(std::optional<LONG> above = {}, std::optional<LONG> below = {},
                                const RDReportObject* movedObject = nullptr, LONG movedBaseline = 0);
    // Moves a text or field so that its baseline is on the guideline. Returns true if it is connected now.
    bool adjustForObject(RDReportObject& object, bool allowGrow);
    // Called after changes of the connected objects: moves the guideline down to the lowest baseline, and the
    // objects to the guideline.
    ErrorNumber alignAttachedObjects();

    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    const RDHorizontalGuideline* findPrevious() const;
    LogicalFont* getDefaultFont() const;
    void boundExtents();

    RDVerticalRulerDefinition* ruler_;
};

}  // namespace varnock
