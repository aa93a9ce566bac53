/*
 * Keeps the list of an object's connection points and lets hosts search or enumerate it. The list
 * holds plain pointers without references, while each pointer given to a host carries a reference
 * that the host must release. An enumerator has its own counted copy of the list and its own
 * position, so it doesn't depend on later changes to the container.
 */
#include "platform/com/connection_points.h"

#include <algorithm>
#include <new>

namespace varnock {

namespace {

// Enumerates a copy of the list, so that points can be added or removed meanwhile.
class PointEnumerator : public Implements<CCmdTarget, IEnumConnectionPoints> {
public:
    explicit PointEnumerator(std::vector<CountedPtr<IConnectionPoint>> points, std::size_t position = 0)
        : points_(std::move(points)), position_(position) {}

    HRESULT Next(ULONG count, IConnectionPoint** out, ULONG* fetched) override {
        // Without `fetched` the caller can't learn of a partial result, so this is allowed only
        // for at most one element.
        if (!fetched && count > 1) return E_INVALIDARG;
        ULONG done = 0;
        for (; done < count && position_ < points_.size(); ++done) {
            // The temporary pointer's reference passes to the caller, and the list keeps its own.
            out[done] = CountedPtr(points_[position_++]).detach();
        }
        if (fetched) *fetched = done;
        return done == count ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override {
        // Limits the step to what is left: with 5 points at position 3, Skip(4) moves by 2 to the
        // end and returns S_FALSE.
        const std::size_t step = std::min<std::size_t>(count, points_.size() - position_);
        position_ += step;
        return step == count ? S_OK : S_FALSE;
    }
    HRESULT Reset() override {
        position_ = 0;
        return S_OK;
    }
    HRESULT Clone(IEnumConnectionPoints** out) override {
        *out = nullptr;
        // Exceptions must not reach the host, so exhausted memory becomes a result code.
        try {
            *out = CountedPtr<IEnumConnectionPoints>(new PointEnumerator(points_, position_)).detach();
            return S_OK;
        } catch (const std::bad_alloc&) {
            return E_OUTOFMEMORY;
        }
    }

private:
    std::vector<CountedPtr<IConnectionPoint>> points_;
    std::size_t position_;
};

}  // namespace

void ConnectionPointContainer::add(IConnectionPoint* point, const IID& eventInterface) {
    points_.push_back({point, eventInterface});
}

void ConnectionPointContainer::remove(IConnectionPoint* point) noexcept {
    // Removes all entries of the point, and does nothing if it has none.
    std::erase_if(points_, [&](const Entry& entry) { return entry.point == point; });
}

HRESULT ConnectionPointContainer::EnumConnectionPoints(IEnumConnectionPoints** out) {
    *out = nullptr;
    try {
        std::vector<CountedPtr<IConnectionPoint>> points;
        for (const Entry& entry : points_) points.emplace_back(entry.point);
        *out = CountedPtr<IEnumConnectionPoints>(new PointEnumerator(std::move(points))).detach();
        return S_OK;
    } catch (const std::bad_alloc&) {
        return CONNECT_E_NOCONNECTION;
    }
}

HRESULT ConnectionPointContainer::FindConnectionPoint(const IID& id, IConnectionPoint** out) {
    *out = nullptr;
    for (const Entry& entry : points_) {
        if (entry.id == id) {
            *out = CountedPtr(entry.point).detach();
            return S_OK;
        }
    }
    return E_NOINTERFACE;
}

}  // namespace varnock
