// Handles the events of the map control while it adds a dataset.
#pragma once

#include "charts/maps/map_host.h"
#include "platform/com/automates.h"

namespace varnock {

class DSMapControl::Events final : public Automates<CCmdTarget, IMapControlEvents> {
public:
    // A scope in which the control's requests are answered with the given values.
    class Serving {
    public:
        Serving(Events& events, DSMapInstance& instance, const MapValues& values) : events_(events) {
            events.instance_ = &instance;
            events.values_ = &values;
        }
        ~Serving() { events_.values_ = nullptr; }
        Serving(const Serving&) = delete;
        Serving& operator=(const Serving&) = delete;

    private:
        Events& events_;
    };

    HRESULT onRequestData(BSTR dataset, LONG row, std::int16_t field, VARIANT* value,
                          VARIANT_BOOL* done) override;
    HRESULT onDataMismatch(BSTR dataset, LONG row, BSTR* name) override;
    HRESULT onResolveDataBind(std::int16_t flag, std::int16_t count, VARIANT candidates, std::int16_t* choice,
                              VARIANT_BOOL* cancel) override;

private:
    // Returns null if there is no such row. Rows are numbered from 1.
    const MapValues::Row* rowAt(LONG number) const;

    DSMapInstance* instance_ = nullptr;
    const MapValues* values_ = nullptr;
};

}  // namespace varnock
