// Where objects of one type come from and go to, for those who needn't know whether that is a pool or the heap.
#pragma once

namespace Tarnwell::qenma {

template <class T>
class Deleter {
public:
    virtual ~Deleter() = default;
    virtual void deleteObject(T* object) = 0;
};

template <class T>
class Factory : public Deleter<T> {
public:
    virtual T* createObject() = 0;
};

}  // namespace Tarnwell::qenma
