// A format that a host may change while its section is formatted. Such a change applies only to the current
// record.
#pragma once

#include <memory>

#include "fields/formats/format_options.h"

namespace varnock {

// Owns the format that is stored with the report and, after such a change, a temporary copy. `*` and `->`
// access the stored format.
template <class Format>
class ShadowedFormat {
public:
    ShadowedFormat() : ShadowedFormat(std::make_unique<Format>()) {}
    explicit ShadowedFormat(std::unique_ptr<Format> stored) noexcept : stored_(std::move(stored)) {}

    Format& operator*() const noexcept { return *stored_; }
    Format* operator->() const noexcept { return stored_.get(); }
    void setStored(std::unique_ptr<Format> stored) noexcept { stored_ = std::move(stored); }

    Format& inEffect() const noexcept { return shadow_ ? *shadow_ : *stored_; }
    // Returns the format to change: the temporary copy while the host handles a format event, otherwise the
    // stored format.
    Format& toChange(bool isInFormatEvent) {
        if (!isInFormatEvent) return *stored_;
        if (!shadow_) shadow_ = makeCounted<Format>(*stored_);
        return *shadow_;
    }
    bool isShadowed() const noexcept { return shadow_ != nullptr; }
    // Deletes the temporary copy, so that the stored format applies again.
    void resume() noexcept { shadow_.reset(); }

private:
    std::unique_ptr<Format> stored_;
    // Reference-counted, because formatted objects may still use the format after `resume`.
    CountedPtr<Format> shadow_;
};

}  // namespace varnock
