// Pictures, as hosts see them: those stored in the report, and those read from a database column.
#include <cmath>

#include "automation/formats/condition_types_interfaces.h"
#include "automation/frame/explained_refusal.h"
#include "automation/objects/picture_objects_faces.h"
#include "automation/objects/report_object_proxy.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/ole_object.h"
#include "platform/documents/stock_picture.h"

namespace varnock {

namespace {

void requireFormatEvent(const RDOleObject& object) {
    require(object.isInFormatEvent(), E_ACCESSDENIED,
            u"Only a handler of the format event of the object's section can do this, because the change "
            u"applies to what is being laid out.");
}

void applyCrop(RDGraphicObject& picture, const PictureCrop& crop) {
    const RECT oldRect = picture.getBorderRect();
    const bool wasFormatDependent = picture.isFormatDependent();
    const ObservedPtr<RDGraphicObject> living(&picture);
    picture.setCropAndScale(crop);
    announceNewRect(existing(living.get()), oldRect, wasFormatDependent);
}

// One dimension of a picture: its width with the cropping on the left and right, or its height with the
// cropping at the top and bottom.
struct PictureAxis {
    // Returns the length of the whole picture at its natural size.
    std::int64_t wholeLength(const RDGraphicObject& picture) const {
        const PictureCrop& crop = picture.crop();
        const LONG thousandths = crop.*scale != 0 ? crop.*scale : PictureCrop::naturalScale;
        return std::int64_t{picture.getSize().*length} * PictureCrop::naturalScale / thousandths +
               crop.*first + crop.*second;
    }
    // Refuses with E_INVALIDARG if the object would become too long.
    void apply(RDGraphicObject& picture, const PictureCrop& crop) const {
        const std::int64_t shown = soundLength(wholeLength(picture) - crop.*first - crop.*second);
        soundLength(shown * (crop.*scale) / PictureCrop::naturalScale);
        applyCrop(picture, crop);
    }

    LONG SIZE::*length;
    LONG PictureCrop::*scale;
    LONG PictureCrop::*first;
    LONG PictureCrop::*second;
};
constexpr PictureAxis acrossPicture{&SIZE::cx, &PictureCrop::horizontalScale, &PictureCrop::left,
                                    &PictureCrop::right};
constexpr PictureAxis downPicture{&SIZE::cy, &PictureCrop::verticalScale, &PictureCrop::top,
                                  &PictureCrop::bottom};

struct Cropping {
    LONG operator()(RDGraphicObject& picture) const { return picture.crop().*side; }
    void operator()(RDGraphicObject& picture, LONG twips) const {
        constexpr Outcome invalidCropping = Outcome::message(31413);
        constexpr LONG minVisibleLength = 10;
        requireDesign(sectionOf(picture));
        PictureCrop crop = picture.crop();
        crop.*side = soundLength(twips);
        const std::int64_t cut = std::int64_t{std::max(crop.*axis.first, 0)} + std::max(crop.*axis.second, 0);
        require(cut == 0 || cut <= axis.wholeLength(picture) - minVisibleLength, invalidCropping);
        axis.apply(picture, crop);
    }

    PictureAxis axis;
    LONG PictureCrop::*side;
};

struct Scaling {
    double operator()(RDGraphicObject& picture) const {
        return picture.crop().*axis.scale / double{PictureCrop::naturalScale};
    }
    void operator()(RDGraphicObject& picture, double factor) const {
        constexpr Outcome invalidScaling = Outcome::message(31414);
        requireDesign(sectionOf(picture));
        requireBetween(factor, 0.01, 100, invalidScaling);
        PictureCrop crop = picture.crop();
        crop.*axis.scale = static_cast<LONG>(std::lround(factor * PictureCrop::naturalScale));
        axis.apply(picture, crop);
    }

    PictureAxis axis;
};

struct PictureMembers : ReportObjectMembers {
    static constexpr Cropping LeftCropping{acrossPicture, &PictureCrop::left};
    static constexpr Cropping RightCropping{acrossPicture, &PictureCrop::right};
    static constexpr Cropping TopCropping{downPicture, &PictureCrop::top};
    static constexpr Cropping BottomCropping{downPicture, &PictureCrop::bottom};
    static constexpr Scaling XScaling{acrossPicture};
    static constexpr Scaling YScaling{downPicture};
};

struct OleObjectMembers : PictureMembers {
    static constexpr ObjectConditions ConditionFormula{[](LONG type) {
        return isObjectCondition(type) && type != host::qvHorizontalAlignmentConditionFormulaType;
    }};

    static IUnknown& FormattedPicture(RDOleObject& object) {
        requireFormatEvent(object);
        return existing(object.temporaryPictureObject.get(), E_NOTIMPL);
    }
    static void FormattedPicture(RDOleObject& object, IPictureDisp* given) {
        requireFormatEvent(object);
        ItemPicture picture = pictureOfObject(&existing(given, E_INVALIDARG));
        require(static_cast<bool>(picture), E_NOINTERFACE);
        object.setTemporaryPicture(std::move(picture));
        object.temporaryPictureObject = given;
    }

    // Accepts only picture files. Any other file would need the program that opens it, which is unsafe to
    // start for a path that may come from the report's data.
    static void SetOleLocation(RDOleObject& object, TextView path) {
        constexpr Outcome invalidFileName = Outcome::message(30409);
        requireFormatEvent(object);
        CZOleItem item;
        require(!item.createFromPictureFile(path), invalidFileName);
        object.setTemporaryPicture(item.picture());
        object.temporaryPictureObject.reset();
    }

    static CString GetLinkSource(RDOleObject& object) {
        CString source;
        return object.item() && object.item()->getLinkSource(source) ? source : CString();
    }
};

struct BlobFieldMembers : PictureMembers {
    static RDFieldDefinition* Field(RDBlobFieldObject& object) { return object.getFieldDefinition(); }
};

using RDOleObjectProxy = Proxy<RDOleObject, IQVOleObjectFace, OleObjectMembers, RDReportObjectProxy>;
using RDBlobFieldObjectProxy =
    Proxy<RDBlobFieldObject, IBlobFieldObjectFace, BlobFieldMembers, RDReportObjectProxy>;
const ProxyRegistration<RDOleObject, RDOleObjectProxy> oleObjectRegistration;
const ProxyRegistration<RDBlobFieldObject, RDBlobFieldObjectProxy> blobFieldRegistration;

}  // namespace

}  // namespace varnock
