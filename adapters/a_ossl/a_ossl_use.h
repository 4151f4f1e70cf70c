// A program that has used OpenSSL before this library has it cleaned up at exit, while our threads are still running.
// So these call it only within a Use: the clean-up waits a second at most for those that are under way, and refuses all
// later ones.
#pragma once

namespace Tarnwell::a_ossl {

class Use {
public:
    Use();
    ~Use();
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

    explicit operator bool() const { return d_isAllowed; }

private:
    bool d_isAllowed;
};

}  // namespace Tarnwell::a_ossl
