/*
 * Checks how trouble reports are told apart by their header, and how the list of services is read
 * from the payload. errorComm builds headers with a freely chosen type, service and number;
 * routeChange builds payloads whose announced count need not match what they hold. This lets a
 * test spoil one thing at a time.
 */
#include "apimsg_msgutil.h"

#include <gtest/gtest.h>

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apimsg {
namespace {

MessageProlog errorComm(int type, int serviceCode, int value) {
    MessageProlog prolog(type, serviceCode);
    EXPECT_TRUE(prolog.addOption(OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, static_cast<uint32_t>(value)));
    return prolog;
}

TEST(MsgUtil, recognisesABackendTimeout) {
    EXPECT_TRUE(MsgUtil::isBackendTimeout(errorComm(956, 9, -2199)));
    // Each check from here on differs from the first in one thing: the number, the service, the
    // type, and last the missing option.
    EXPECT_FALSE(MsgUtil::isBackendTimeout(errorComm(956, 9, -2189)));
    EXPECT_FALSE(MsgUtil::isBackendTimeout(errorComm(956, 8, -2199)));
    EXPECT_FALSE(MsgUtil::isBackendTimeout(errorComm(955, 9, -2199)));
    EXPECT_FALSE(MsgUtil::isBackendTimeout(MessageProlog(956, 9)));
}

// A payload that announces a number of entries and holds those of service 5, which is up, and of service 7, down.
qenbb::Blob routeChange(int announced, qenbb::BlobBufferFactory* factory) {
    char bytes[12 + 2 * 16] = {};
    qors::storeBigEndian<int32_t>(bytes + 8, announced);
    qors::storeBigEndian<int32_t>(bytes + 12, 5);
    qors::storeBigEndian<int32_t>(bytes + 16, 1);
    // Its status, at offset 32, stays 0 from the initialization, which means down.
    qors::storeBigEndian<int32_t>(bytes + 28, 7);
    qenbb::Blob blob(factory);
    qenbb::BlobUtil::append(&blob, bytes, 0, sizeof bytes);
    return blob;
}

TEST(MsgUtil, findsServicesThatWentDown) {
    MessageProlog prolog;
    MsgUtil::setRouteChange(&prolog);
    // Buffers of 100 bytes hold the 44 bytes whole; with 17, both entries lie across a boundary,
    // at 17 and at 34.
    for (const int bufferSize : {100, 17}) {
        qenbb::PooledBlobBufferFactory factory(bufferSize);
        const qenbb::Blob payload = routeChange(2, &factory);
        EXPECT_TRUE(MsgUtil::isServiceDown(prolog, payload, 7));
        EXPECT_FALSE(MsgUtil::isServiceDown(prolog, payload, 5));
        EXPECT_FALSE(MsgUtil::isServiceDown(prolog, payload, 9));
        EXPECT_FALSE(MsgUtil::isServiceDown(errorComm(956, 9, -2199), payload, 7));
    }
}

TEST(ServiceCodeStatusList, holdsWhatThePayloadHolds) {
    qenbb::PooledBlobBufferFactory factory(64);
    const std::pair<int, int> cases[] = {{-1, 0}, {0, 0}, {1, 1}, {2, 2}, {3, 2}, {INT32_MAX, 2}};
    for (const auto& [announced, expected] : cases) {
        const ServiceCodeStatusList list(routeChange(announced, &factory));
        EXPECT_EQ(expected, list.end() - list.begin()) << announced;
    }
    qenbb::Blob payload = routeChange(2, &factory);
    // One byte short of a head, so the count can't be read and no entries are looked for.
    payload.setLength(11);
    const ServiceCodeStatusList list(payload);
    EXPECT_EQ(list.begin(), list.end());
}

}  // namespace
}  // namespace Tarnwell::apimsg
