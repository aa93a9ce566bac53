#include "platform/drawing/png_encoding.h"

#include <cairo.h>

#include <new>

namespace varnock {

std::vector<BYTE> encodePng(const Bitmap& bitmap) {
    const auto append = [](void* target, const unsigned char* data, unsigned length) {
        auto& bytes = *static_cast<std::vector<BYTE>*>(target);
        try {
            bytes.insert(bytes.end(), data, data + length);
        } catch (const std::bad_alloc&) {
            return CAIRO_STATUS_NO_MEMORY;
        }
        return CAIRO_STATUS_SUCCESS;
    };
    cairo_surface_t* surface = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(const_cast<DWORD*>(bitmap.row(0))), CAIRO_FORMAT_RGB24,
        bitmap.width(), bitmap.height(), bitmap.width() * 4);
    std::vector<BYTE> bytes;
    if (cairo_surface_write_to_png_stream(surface, append, &bytes) != CAIRO_STATUS_SUCCESS) bytes.clear();
    cairo_surface_destroy(surface);
    return bytes;
}

}  // namespace varnock
