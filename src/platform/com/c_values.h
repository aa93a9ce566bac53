/* Automation values for hosts in languages other than C++. Such a host loads libqelvrun.so, creates an object
 * with DllGetClassObject, and calls it by name through the seven slots of IDispatch; see docs/calls.md. */
#ifndef VARNOCK_C_VALUES_H
#define VARNOCK_C_VALUES_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* UTF-16 with a closing zero. Only varnockAllocateText can create such a text. Null means an empty text. */
typedef uint16_t* VarnockText;

typedef struct VarnockArrayBound {
    uint32_t count;
    int32_t lowerBound;
} VarnockArrayBound;

/* The first index varies fastest. `bounds` has one element for each dimension. */
typedef struct VarnockArray {
    uint16_t dimensions;
    uint16_t type;
    uint32_t elementSize;
    uint32_t locks;
    void* data;
    VarnockArrayBound bounds[1];
} VarnockArray;

/* Types, with the member of `value` that they use: 0 empty, 1 null, 2 i2, 3 i4, 5 r8, 6 currency (i8, times
 * 10,000), 7 date (r8, days since 1899-12-30), 8 text, 9 and 13 object, 10 omitted (i4 is 0x80020004), 11
 * boolean (i2, -1 or 0), 17 byte, 20 i8. Add 0x2000 for an array and 0x4000 for a reference. */
typedef struct VarnockVariant {
    uint16_t type;
    uint16_t reserved[3];
    union {
        int16_t i2;
        int32_t i4;
        int64_t i8;
        double r8;
        VarnockText text;
        void* object;
        VarnockArray* array;
        void* reference;
    } value;
} VarnockVariant;

/* Arguments are in reverse order. A property is set with one named argument, whose number is -3. */
typedef struct VarnockArguments {
    VarnockVariant* arguments;
    int32_t* named;
    uint32_t count;
    uint32_t namedCount;
} VarnockArguments;

/* Filled if Invoke returns 0x80020009. The host must free the texts. */
typedef struct VarnockException {
    uint16_t code;
    VarnockText source;
    VarnockText description;
    VarnockText helpFile;
    uint32_t helpContext;
    int32_t result;
} VarnockException;

/* Lengths are in UTF-16 units. varnockAllocateText returns null if memory is exhausted. */
VarnockText varnockAllocateText(const uint16_t* units, uint32_t length);
void varnockFreeText(VarnockText text);
uint32_t varnockTextLength(VarnockText text);

/* These three return 0, or a negative error number. `to` must contain a valid value or only zeros. */
int32_t varnockClearVariant(VarnockVariant* value);
int32_t varnockCopyVariant(VarnockVariant* to, const VarnockVariant* from);
int32_t varnockDestroyArray(VarnockArray* array);
/* Returns an array with empty elements, or null if it can't be created. */
VarnockArray* varnockCreateArray(uint16_t type, uint32_t dimensions, const VarnockArrayBound* bounds);

/* Returns the message of the thread's last failed call and removes it. Null if there is none. The host must
 * free the text. */
VarnockText varnockTakeErrorText(void);

/* Returns the name of the interface by which an object is called, such as "ISection". Null if it is unknown.
 * The host must free the text. */
VarnockText varnockInterfaceName(void* object);

#ifdef __cplusplus
}
#endif

#endif
