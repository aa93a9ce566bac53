// Rectangles, points, and the coordinate systems that the control only stores for its host.
#include "objects.h"

namespace varnock::map {
namespace {

class RectangleObject final : public MapObject<IMapRectangle> {
public:
    explicit RectangleObject(const Box& given) : box(given.isEmpty() ? Box{{}, {}} : given) {}

    MAP_GET(Left, double, box.low.x)
    MAP_GET(Bottom, double, box.low.y)
    MAP_GET(Right, double, box.high.x)
    MAP_GET(Top, double, box.high.y)
    MAP_GET(Height, double, box.height())
    MAP_GET(Width, double, box.width())
    HRESULT Set(double left, double bottom, double right, double top) override {
        box = {{left, bottom}, {right, top}};
        return S_OK;
    }

    Box box;
};

class PointObject final : public MapObject<IMapPoint> {
public:
    HRESULT Set(double x, double y) override {
        place = {x, y};
        return S_OK;
    }

    Point place;
};

class DatumObject final : public MapObject<IMapDatum> {
public:
    MAP_GET(Code, std::int16_t, code_)
    MAP_GET(Parameter1, double, parameters_[0])
    MAP_GET(Parameter2, double, parameters_[1])
    MAP_GET(Parameter3, double, parameters_[2])
    MAP_GET(Parameter4, double, parameters_[3])
    MAP_GET(Parameter5, double, parameters_[4])
    MAP_GET(Parameter6, double, parameters_[5])
    MAP_GET(Parameter7, double, parameters_[6])
    MAP_GET(Parameter8, double, parameters_[7])
    HRESULT Set(std::int16_t code, double p1, double p2, double p3, double p4, double p5, double p6,
                double p7, double p8) override {
        code_ = code;
        parameters_ = {p1, p2, p3, p4, p5, p6, p7, p8};
        return S_OK;
    }

private:
    std::int16_t code_ = 0;
    std::array<double, 8> parameters_{};
};

class AffineObject final : public MapObject<IMapAffine> {
public:
    MAP_GET(Units, std::int16_t, units_)
    MAP_GET(Coefficient1, double, coefficients_[0])
    MAP_GET(Coefficient2, double, coefficients_[1])
    MAP_GET(Coefficient3, double, coefficients_[2])
    MAP_GET(Coefficient4, double, coefficients_[3])
    MAP_GET(Coefficient5, double, coefficients_[4])
    MAP_GET(Coefficient6, double, coefficients_[5])
    HRESULT Set(std::int16_t units, double c1, double c2, double c3, double c4, double c5,
                double c6) override {
        units_ = units;
        coefficients_ = {c1, c2, c3, c4, c5, c6};
        return S_OK;
    }

private:
    std::int16_t units_ = 0;
    std::array<double, 6> coefficients_{};
};

class CoordSysObject final : public MapObject<IMapCoordSys> {
public:
    MAP_GET(Type, std::int16_t, type_)
    MAP_GET(Datum, IMapDatum*, datum_)
    MAP_GET(Units, std::int16_t, units_)
    MAP_GET(Bounds, IMapRectangle*, bounds_)
    MAP_GET(Parameter1, double, parameters_[0])
    MAP_GET(Parameter2, double, parameters_[1])
    MAP_GET(Parameter3, double, parameters_[2])
    MAP_GET(Parameter4, double, parameters_[3])
    MAP_GET(Parameter5, double, parameters_[4])
    MAP_GET(Parameter6, double, parameters_[5])
    MAP_GET(Parameter7, double, parameters_[6])
    MAP_GET(Parameter8, double, parameters_[7])
    MAP_GET(Parameter9, double, parameters_[8])
    MAP_GET(Affine, IMapAffine*, affine_)
    MAP_DIALOG
    HRESULT Set(std::int16_t type, VARIANT datum, VARIANT units, VARIANT p1, VARIANT p2, VARIANT p3,
                VARIANT p4, VARIANT p5, VARIANT p6, VARIANT p7, VARIANT p8, VARIANT p9, VARIANT bounds,
                VARIANT affine) override {
        type_ = type;
        units_ = static_cast<std::int16_t>(wholeNumberIn(units));
        std::ranges::transform(std::array{p1, p2, p3, p4, p5, p6, p7, p8, p9}, parameters_.begin(),
                               [](const VARIANT& value) { return numberIn(value); });
        take(datum, datum_);
        take(bounds, bounds_);
        take(affine, affine_);
        return S_OK;
    }

private:
    template <class Interface>
    static void take(const VARIANT& value, CountedPtr<Interface>& part) {
        if (const auto given = queryInterface<Interface>(value.vt == VT_DISPATCH ? value.dispatch : nullptr))
            part = given;
    }

    std::int16_t type_ = 0;
    std::int16_t units_ = 0;
    std::array<double, 9> parameters_{};
    CountedPtr<IMapDatum> datum_ = makeDatum();
    CountedPtr<IMapRectangle> bounds_ = makeRectangle();
    CountedPtr<IMapAffine> affine_ = makeAffine();
};

}  // namespace

CountedPtr<IMapRectangle> makeRectangle(const Box& box) {
    return make<RectangleObject>(box);
}

Box boxOf(IMapRectangle* rectangle) {
    return ownObject<RectangleObject>(rectangle).box;
}

CountedPtr<IMapPoint> makePoint() {
    return make<PointObject>();
}

Point placeOf(IMapPoint* point) {
    return ownObject<PointObject>(point).place;
}

CountedPtr<IMapCoordSys> makeCoordSys() {
    return make<CoordSysObject>();
}

CountedPtr<IMapDatum> makeDatum() {
    return make<DatumObject>();
}

CountedPtr<IMapAffine> makeAffine() {
    return make<AffineObject>();
}

}  // namespace varnock::map
