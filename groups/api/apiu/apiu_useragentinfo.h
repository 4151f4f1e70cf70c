// Categories of named fields that describe a program, and their text:
//
//     UserAgent=Library:C++;Pid:4242&OS=Name:Linux
//
// Both keep the order in which they were added.
#pragma once

#include "apiu_namevalueformat.h"

namespace Tarnwell::apiu {

class UserAgentInfo {
public:
    void add(std::string_view name, std::string_view value, std::string_view category);
    void addDefaults();  // of this process, its host and its system; what can't be found out is left out

    // The first one of that name. False, and no change, when there is none.
    bool getField(std::string* value, std::string_view name, std::string_view category) const;

    std::string encode(bool isEscaped) const;

    // Adds what the text holds. False when it can't be read: where that lies within a category, nothing is left.
    [[nodiscard]] bool initialize(std::string_view text, bool isEscaped);

    // For texts that can't be read: adds the well-known fields that a search finds, with their values as they stand.
    void initializeDefaultFields(std::string_view text);

private:
    struct Category {
        std::string name;
        NameValuePairs fields;
    };

    NameValuePairs& findOrAdd(std::string_view category);

    std::vector<Category> d_categories;
};

}  // namespace Tarnwell::apiu
