// A reference to a value of any element type and to its nullness. It owns nothing, and is valid until the container
// that it points into gains or loses an element.
#pragma once

#include "qors_assert.h"
#include "qoxm_descriptor.h"
#include "qoxm_types.h"

namespace Tarnwell::qoxm {

class ConstElemRef {
public:
    ConstElemRef() = default;  // unbound
    // Without a word for its nullness, which is bit 0, the value is never null.
    ConstElemRef(const void* data, Type type, const int* nullnessWord = nullptr)
        : d_data_p(const_cast<void*>(data)), d_nullnessWord_p(const_cast<int*>(nullnessWord)), d_type(type) {}

    Type type() const { return d_type; }
    const Descriptor& descriptor() const { return Descriptor::lookup(d_type); }
    bool isBound() const { return d_type != QOXM_VOID; }
    bool isNull() const { return d_nullnessWord_p && *d_nullnessWord_p & 1; }
    const void* data() const { return d_data_p; }

    // A ROW is a List, and a CHOICE_ARRAY_ITEM a Choice.
    template <Element T>
    const T& as() const {
        QORS_ASSERT(storedType() == typeOf<T>);
        return *static_cast<const T*>(d_data_p);
    }
    Type storedType() const {
        return d_type == QOXM_ROW ? QOXM_LIST : d_type == QOXM_CHOICE_ARRAY_ITEM ? QOXM_CHOICE : d_type;
    }

    // Of the same type, and both null or of the same value.
    bool operator==(const ConstElemRef& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

protected:
    void* d_data_p = nullptr;
    int* d_nullnessWord_p = nullptr;
    Type d_type = QOXM_VOID;
};

class ElemRef : public ConstElemRef {
public:
    ElemRef() = default;
    ElemRef(void* data, Type type, int* nullnessWord = nullptr) : ConstElemRef(data, type, nullnessWord) {}

    // What is changed through these leaves the nullness as it is.
    void* data() const { return d_data_p; }
    template <Element T>
    T& as() const {
        return const_cast<T&>(ConstElemRef::as<T>());
    }
    int* nullnessWord() const { return d_nullnessWord_p; }

    void makeNull() const;  // and unset
    void clearNullnessBit() const { setNullnessBit(false); }

    // Takes the value and the nullness of a source of the same type.
    void replaceValue(ConstElemRef source) const;

private:
    // Only a change is written: readers, which clear bits that are clear, may then share the data.
    void setNullnessBit(bool value) const {
        if (d_nullnessWord_p && isNull() != value) *d_nullnessWord_p ^= 1;
    }
};

template <Element T>
ElemRef refTo(T& value) {
    return {&value, typeOf<T>};
}

template <Element T>
ConstElemRef refTo(const T& value) {
    return {&value, typeOf<T>};
}

}  // namespace Tarnwell::qoxm
