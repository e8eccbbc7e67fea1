// Checks that a downloaded file comes from the publisher, before anything runs it.
//
//   if (vc::trust::verify(installer, publisherPem) == vc::trust::Verdict::Trusted) …
//
// The signature is a detached CMS signature, DER or PEM, in "<file>.p7s". The publisher makes it with
//
//   openssl cms -sign -binary -in FILE -signer CERTIFICATE -inkey KEY -outform DER -out FILE.p7s
//
// The signer's certificate must be one of those in the publisher's PEM file or be issued by one of them, and
// must be valid now. The system's certificate authorities are not trusted. Thread-safe; verify() reads the
// whole file in chunks, so keep it off the GUI thread.
#pragma once
#include "platform/api.h"
#include <filesystem>

namespace vc::trust {

enum class Verdict {
    Trusted,
    NoPublisher, // the publisher's file is not configured, missing or without a certificate
    NoFile,
    NoSignature, // missing, or not a detached CMS signature
    WrongSigner, // somebody else's certificate, or an expired one
    Altered,
};

VC_API std::filesystem::path signatureOf(const std::filesystem::path& file);

[[nodiscard]] VC_API Verdict verify(const std::filesystem::path& file,
                                    const std::filesystem::path& publisher);

} // namespace vc::trust
