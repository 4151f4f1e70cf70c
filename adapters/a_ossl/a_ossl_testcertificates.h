// Certificates for tests, made by the openssl program in a folder that goes with this object.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>

namespace Tarnwell::a_ossl {

class TestCertificates {
public:
    static constexpr const char* PASSWORD = "secret";
    static constexpr const char* AS_OLDER_TOOLS =  // options for the client's bundle
        "-legacy -certpbe PBE-SHA1-RC2-40 -keypbe PBE-SHA1-3DES -inkey client.key";

    // An authority, whose certificate is authority.pem, and trusted.p7 in the form that session options take; and a
    // "server" and a "client" that it knows.
    TestCertificates() {
        if (!mkdtemp(d_folder.data())) throw std::runtime_error("There is no folder for certificates");
        run("req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=authority -keyout authority.key -out authority.pem");
        run("crl2pkcs7 -nocrl -certfile authority.pem -outform DER -out trusted.p7");
        issue("server", "serverAuth");
        issue("client", "clientAuth");
    }
    ~TestCertificates() { std::filesystem::remove_all(d_folder); }
    TestCertificates(const TestCertificates&) = delete;
    TestCertificates& operator=(const TestCertificates&) = delete;

    // For tests that only read them.
    static const TestCertificates& shared() {
        static const TestCertificates certificates;
        return certificates;
    }

    // NAME.pem and NAME.key, and NAME.p12 with both under PASSWORD. The usage is serverAuth or clientAuth.
    void issue(const std::string& name, const std::string& usage) const {
        run("req -x509 -CA authority.pem -CAkey authority.key -subj /CN=" + name +
            " -addext basicConstraints=critical,CA:FALSE -addext subjectAltName=DNS:" + name +
            ".example.com -addext extendedKeyUsage=" + usage + " -keyout " + name + ".key -out " + name +
            ".pem "
            "-newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2");
        bundle(name, name + ".p12");
    }
    // "expired", for either usage.
    void issueExpired() const {
        run("req -new -key server.key -subj /CN=expired -out expired.csr");
        run("x509 -req -in expired.csr -CA authority.pem -CAkey authority.key -days -1 -out expired.pem");
        bundle("expired", "expired.p12", "-inkey server.key");
    }
    void bundle(const std::string& name, const std::string& file, const std::string& options = "") const {
        run("pkcs12 -export -in " + name + ".pem -out " + file + " -passout pass:" + PASSWORD + ' ' +
            (options.empty() ? "-inkey " + name + ".key" : options));
    }

    void run(const std::string& command) const {
        const std::string line = "cd " + d_folder + " && openssl " + command + " 2>errors || { cat errors; false; }";
        if (std::system(line.c_str()) != 0)
            throw std::runtime_error("The openssl program (package openssl) is missing or has failed: " + command);
    }

    std::string path(const std::string& file) const { return d_folder + '/' + file; }
    std::string contents(const std::string& file) const {
        std::ostringstream text;
        text << std::ifstream(path(file), std::ios::binary).rdbuf();
        return text.str();
    }

private:
    std::string d_folder = std::filesystem::temp_directory_path() / "certificates-XXXXXX";
};

}  // namespace Tarnwell::a_ossl
