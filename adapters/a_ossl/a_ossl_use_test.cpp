#include "a_ossl_use.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <cstdio>
#include <thread>

#include "a_ossl_context.h"
#include "qormt_latch.h"

using namespace Tarnwell;

TEST(Use, endsBeforeOpenSslIsCleanedUpAtExit) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    static std::atomic<bool> isUnderWay, isStuck;
    const auto exitDuringUse = [](bool staysForEver) {
        alarm(20);
        isStuck = staysForEver;
        SSL_CTX_free(SSL_CTX_new(TLS_client_method()));
        static const auto tell = [] {
            std::fprintf(stderr, "<under way: %d, allowed: %d>", int(isUnderWay), a_ossl::Context().isValid());
        };
        std::atexit(tell);   // as a global session's end
        OPENSSL_atexit([] {  // between ours and OpenSSL's
            tell();
            _exit(0);
        });
        static qormt::Latch isBegun(1);
        std::thread([] {
            const a_ossl::Use use;
            isUnderWay = true;
            isBegun.arrive();
            while (isStuck || a_ossl::Use()) std::this_thread::yield();
            isUnderWay = false;
        }).detach();
        isBegun.wait();
        std::exit(1);
    };
    EXPECT_EXIT(exitDuringUse(false), testing::ExitedWithCode(0), "way: 1, allowed: 1><under way: 0, allowed: 0>");
    EXPECT_EXIT(exitDuringUse(true), testing::ExitedWithCode(0), "way: 1, allowed: 1><under way: 1, allowed: 0>");
}
