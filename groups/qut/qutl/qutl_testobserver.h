// For tests: a manager for the length of a test, whose records are kept as "SEVERITY category message".
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "qutl_loggermanager.h"

namespace Tarnwell::qutl {

class TestObserver : public Observer {
public:
    using Observer::publish;
    void publish(const Record& record, const Transmission::Context&) override {
        const qormt::LockGuard guard(d_mutex);
        d_lines.push_back(std::string(Severity::toAscii(record.severity)) + ' ' + record.category + ' ' +
                          record.message);
    }
    std::vector<std::string> takeLines() {
        const qormt::LockGuard guard(d_mutex);
        return std::exchange(d_lines, {});
    }

private:
    qormt::Mutex d_mutex;
    std::vector<std::string> d_lines GUARDED_BY(d_mutex);
};

class LoggerManagerTest : public testing::Test {
protected:
    ~LoggerManagerTest() override { LoggerManager::shutDownSingleton(); }

    std::shared_ptr<TestObserver> observer = std::make_shared<TestObserver>();
    LoggerManager& manager = replaceManager();

private:
    LoggerManager& replaceManager() {
        LoggerManager::shutDownSingleton();  // an earlier test may have left one
        return LoggerManager::initSingleton(observer);
    }
};

}  // namespace Tarnwell::qutl
