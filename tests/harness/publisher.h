// A software publisher with a new key, which signs files with the openssl program.
//
//   Publisher publisher;
//   publisher.sign(folder / "setup");                 // writes setup.p7s
//   web.on("/setup.p7s", {.body = publisher.signature(script)});
//   … configure publisher.certificate() as trusted …
#pragma once
#include "process.h"

namespace vc::harness {

class Publisher {
public:
    // The certificate is self-signed unless there is an issuer. All certificates have the same subject
    // except an issued one.
    explicit Publisher(const Publisher* issuer = nullptr);

    std::filesystem::path certificate() const { return m_folder / "certificate.pem"; }
    // `options` are further arguments of `openssl cms -sign`.
    void sign(const std::filesystem::path& file, const std::vector<std::string>& options = {}) const;
    std::string signature(const std::string& content) const;

private:
    std::filesystem::path key() const { return m_folder / "key.pem"; }

    Folder m_folder;
};

} // namespace vc::harness
