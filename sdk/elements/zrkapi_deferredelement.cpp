#include "zrkapi_deferredelement.h"

#include "zrkapi_fieldimpl.h"

namespace Tarnwell {

DeferredElement::~DeferredElement() { delete d_tree.load(std::memory_order_relaxed); }

const IElement& DeferredElement::tree() const {
    const IElement* first = d_tree.load(std::memory_order_acquire);
    if (first) return *first;
    auto built = std::make_unique<FieldImpl>(d_definition, true);
    d_fill(built.get());
    return d_tree.compare_exchange_strong(first, built.get(), std::memory_order_acq_rel) ? *built.release() : *first;
}

}  // namespace Tarnwell
