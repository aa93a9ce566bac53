/* Automation values for hosts in other languages than C++. They load libqelvrun.so, make an object with
 * DllGetClassObject, and call it by name through the seven slots of IDispatch; docs/calls.md tells how. */
#ifndef VARNOCK_C_VALUES_H
#define VARNOCK_C_VALUES_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* UTF-16 with a closing zero, made by varnockAllocateText alone. Null reads as empty. */
typedef uint16_t* VarnockText;

typedef struct VarnockArrayBound {
    uint32_t count;
    int32_t lowerBound;
} VarnockArrayBound;

/* The first index varies fastest; there are as many bounds as dimensions. */
typedef struct VarnockArray {
    uint16_t dimensions;
    uint16_t type;
    uint32_t elementSize;
    uint32_t locks;
    void* data;
    VarnockArrayBound bounds[1];
} VarnockArray;

/* Types: 0 empty, 1 null, 2 i2, 3 i4, 5 r8, 6 currency (i8, times 10,000), 7 date (r8, days since
 * 1899-12-30), 8 text, 9 and 13 object, 10 left out (i4 is 0x80020004), 11 boolean (i2, -1 or 0), 17 byte, 20
 * i8; 0x2000 is added for an array and 0x4000 for a reference. */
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

/* Arguments stand in reverse order. The value of a put is one named argument with the number -3. */
typedef struct VarnockArguments {
    VarnockVariant* arguments;
    int32_t* named;
    uint32_t count;
    uint32_t namedCount;
} VarnockArguments;

/* Filled when Invoke answers 0x80020009; the host frees the texts. */
typedef struct VarnockException {
    uint16_t code;
    VarnockText source;
    VarnockText description;
    VarnockText helpFile;
    uint32_t helpContext;
    int32_t result;
} VarnockException;

/* Lengths count UTF-16 units. Null when memory is exhausted. */
VarnockText varnockAllocateText(const uint16_t* units, uint32_t length);
void varnockFreeText(VarnockText text);
uint32_t varnockTextLength(VarnockText text);

/* These three answer 0, or a negative result. The target of a copy holds a value before, or is all zeros. */
int32_t varnockClearVariant(VarnockVariant* value);
int32_t varnockCopyVariant(VarnockVariant* to, const VarnockVariant* from);
int32_t varnockDestroyArray(VarnockArray* array);
/* Null when it can't be made. The elements start empty. */
VarnockArray* varnockCreateArray(uint16_t type, uint32_t dimensions, const VarnockArrayBound* bounds);

/* What the thread's last failed call said, once; null when it said nothing. The host frees it. */
VarnockText varnockTakeErrorText(void);

/* The interface by which an object is called, such as "ISection"; null when the object tells none. The host
 * frees it. */
VarnockText varnockInterfaceName(void* object);

#ifdef __cplusplus
}
#endif

#endif
