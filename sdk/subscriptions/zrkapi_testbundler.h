// A bundler whose results are kept as text, for tests and fuzz targets.
#pragma once

#include <sstream>

#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_bundler.h"
#include "zrkapi_testrequestprovider.h"

namespace Tarnwell {

struct TestBundler {
    // An entry of any kind, which a result names by the text, the handle or its position.
    int64_t add(Bundler::Kind kind, std::string text, int64_t handle, const Bundler::BatchKey& key = {{0, 1}}) {
        RequestContent content{.routerIds = routers};
        if (kind != Bundler::DESUBSCRIPTION) content.text = std::make_shared<const std::string>(std::move(text));
        if (kind == Bundler::RESUBSCRIPTION || kind == Bundler::DESUBSCRIPTION) content.handle = handle;
        return bundler.add(kind, std::move(content), key);
    }

    Bundler::ResultCallbacks callbacks() {
        const auto keep = [this](RequestResult::Type type, auto outcomes) {
            std::ostringstream call;
            call << type;
            for (const auto& [id, result] : outcomes) call << ' ' << id << (result ? '+' : '-'), ++numOutcomes[id];
            calls.push_back(call.str());
            return true;
        };
        return {keep, keep, keep, keep, keep, keep};
    }

    std::vector<std::string> calls;  // "FINAL_RESPONSE 1+ 2-": entry 1 has a result, entry 2 has none
    std::map<int64_t, int> numOutcomes;
    std::shared_ptr<const RouterIds> routers = std::make_shared<RouterIds>(std::vector<std::string>{"a"});
    const std::shared_ptr<qenbb::BlobBufferFactory> factory = std::make_shared<qenbb::PooledBlobBufferFactory>(4096);
    const std::shared_ptr<TestRequestProvider> provider = std::make_shared<TestRequestProvider>();
    Bundler bundler{provider, factory, callbacks()};
};

}  // namespace Tarnwell
