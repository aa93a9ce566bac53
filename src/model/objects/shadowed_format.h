// A format that a host may change while its section is formatted: the change then holds for that record
// alone.
#pragma once

#include <memory>

#include "fields/formats/format_options.h"

namespace varnock {

// Points to the stored format, which it owns.
template <class Format>
class ShadowedFormat {
public:
    ShadowedFormat() : ShadowedFormat(std::make_unique<Format>()) {}
    explicit ShadowedFormat(std::unique_ptr<Format> stored) noexcept : stored_(std::move(stored)) {}

    Format& operator*() const noexcept { return *stored_; }
    Format* operator->() const noexcept { return stored_.get(); }
    void setStored(std::unique_ptr<Format> stored) noexcept { stored_ = std::move(stored); }

    Format& inEffect() const noexcept { return shadow_ ? *shadow_ : *stored_; }
    // What a setter changes.
    Format& toChange(bool isInFormatEvent) {
        if (!isInFormatEvent) return *stored_;
        if (!shadow_) shadow_ = makeCounted<Format>(*stored_);
        return *shadow_;
    }
    bool isShadowed() const noexcept { return shadow_ != nullptr; }
    // The stored format is in effect again.
    void resume() noexcept { shadow_.reset(); }

private:
    std::unique_ptr<Format> stored_;
    // Counted, since evaluation may hand it out.
    CountedPtr<Format> shadow_;
};

}  // namespace varnock
