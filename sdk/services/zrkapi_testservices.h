// For tests: a real service manager above the scripted provider and proxy, with what the application reads as texts.
#pragma once

#include "zrkapi_fieldimpl.h"
#include "zrkapi_servicemanagerimpl.h"
#include "zrkapi_testmetadata.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {

struct TestServices : TestMetadata {
    // An id that the session has entered.
    OwnedCorrelationId enter() {
        const OwnedCorrelationId id = CorrelationIdUtil::generate();
        EXPECT_TRUE(context.correlationRegistry->add(id, manager->canceller()));
        return id;
    }
    void cancel(const OwnedCorrelationId& id) { (*manager->canceller())({&id, 1}); }

    ServiceManager::Completion completion() {
        return [this](const DetailedResult& result, const Ref<ServiceImpl>& given) {
            results.push_back(result);
            service = given;
        };
    }
    OwnedCorrelationId open(const std::string& name) {
        const OwnedCorrelationId id = enter();
        manager->openService(name, id, completion());
        context.settle();
        return id;
    }

    // Those since the last call: the name of each with its simple values, as in "ServiceOpened //a/b".
    std::vector<std::string> messages() {
        std::vector<std::string> texts;
        for (const Ref<MessageImpl>& message : context.takeMessages()) {
            const FieldImpl& elements = AdminDictionaryUtil::elements(*message);
            appendValues(&texts.emplace_back(elements.definition().name.string()), elements);
        }
        return texts;
    }
    static void appendValues(std::string* text, const IElement& element) {
        IElement* inner = nullptr;
        const char* value = nullptr;
        for (size_t i = 0; i < element.numElements() && element.getElementAt(&inner, i) == 0; ++i) {
            const std::string& name = inner->definition().name.string();
            if (name == "serverAdded" || name == "serverRemoved") *text += ' ' + name;
            appendValues(text, *inner);
        }
        for (size_t i = 0; !inner && i < element.numValues() && element.getValueAsString(&value, i) == 0; ++i) {
            text->append(" ").append(value);
        }
    }

    void onReady(const Ref<ServiceImpl>& ready) {
        announced.push_back(ready);
        if (whenAnnounced) whenAnnounced();
    }

    std::vector<DetailedResult> results;
    Ref<ServiceImpl> service;  // of the last completion
    std::vector<Ref<ServiceImpl>> announced;
    std::function<void()> whenAnnounced;

    TestSessionContext context;
    TestRequestProvider& provider = *context.provider;
    std::shared_ptr<ServiceManagerImpl> manager = std::make_shared<ServiceManagerImpl>(
        context, ServiceManagerImpl::Settings{{1000, 1000}, [this](const auto& ready) { onReady(ready); }});
};

}  // namespace Tarnwell
