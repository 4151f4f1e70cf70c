// A message of any shape, which is filled as a tree. A tick of this kind travels as BER, which is made once however
// often the tick is sent, until it changes. Responses and contributions are only filled here: they travel with the
// whole that they are part of.
#pragma once

#include <atomic>

#include "qormt_mutex.h"
#include "zrkapi_messagebuilder.h"

namespace Tarnwell {

class PublishMessageInfoGeneric final : public MessageBuilder {
public:
    explicit PublishMessageInfoGeneric(std::shared_ptr<FieldImpl> root, Metadata&& given = {});

    [[nodiscard]] int setValue(Name name, Value value) override;
    [[nodiscard]] int appendValue(Value value) override;

    [[nodiscard]] int pushElement(Name name) override;
    [[nodiscard]] int appendElement() override;
    [[nodiscard]] int popElement() override;
    int depth() const override { return static_cast<int>(d_stack.size()) + 1; }

    [[nodiscard]] bool prepare() override;
    std::string_view encode(int eventId, int sequenceNumber) override;
    std::shared_ptr<FieldImpl> rootElement() const override {
        d_isHandedOut = true;
        return d_root;
    }

private:
    FieldImpl& top() const { return d_stack.empty() ? *d_root : *d_stack.back(); }
    template <class Make>
    int push(Make make);
    int makeElement(FieldImpl** result, Name name);
    int noteChange(int rc);

    const std::shared_ptr<FieldImpl> d_root;
    std::vector<FieldImpl*> d_stack;  // above the root

    // Nobody publishes a message while it is filled, but two threads may publish it at once.
    qormt::Mutex d_mutex;
    bool d_hasChanged = true;                        // since prepare()
    mutable std::atomic<bool> d_isHandedOut{false};  // then the tree may change by the setters of elements, unseen
    std::unique_ptr<apimsg::SchemaBasedEventFormatter> d_event GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
