// The library's logging set-up, and log categories for single objects.
#pragma once

#include <string>
#include <string_view>

#include "qutl_log.h"

namespace Tarnwell {

struct LoggingUtil {
    // Sets logging up as the environment wants it, once in a process: every session does this first. Records go to the
    // file ZRKAPI_LOGFILE, else to standard output.
    static void initialize();

    // Gives an object a category of its own, such as zrkapi.session.requestmanager.{2}. The threshold stays as it is at
    // this moment.
    static void initInstanceCategory(qutl::ObjectCategory* holder, std::string_view component, int instanceId);
    static void initCategoryHolder(qutl::ObjectCategory* holder, const std::string& name);

    // The default for variables that are empty or not set. Programs that run with other rights than their caller's see
    // none: the caller could make them write any file.
    static std::string getEnv(const char* name, const char* defaultText = "");
};

}  // namespace Tarnwell
