#include "platform/trust/trust.h"
#include "platform/handle.h"
#include <openssl/pem.h>

// Declares its PEM functions only if it follows pem.h.
#include <openssl/cms.h>
#include <openssl/err.h>

namespace vc::trust {
namespace {

constexpr std::uintmax_t maxSignatureSize = 1 << 20;

void freeCertificates(STACK_OF(X509) * certificates)
{
    sk_X509_pop_free(certificates, X509_free);
}

using Input = Handle<BIO, BIO_free>;
using Certificates = Handle<STACK_OF(X509), freeCertificates>;
using Signature = Handle<CMS_ContentInfo, CMS_ContentInfo_free>;

Input open(const std::filesystem::path& file)
{
    std::error_code ignored;
    return Input(std::filesystem::is_regular_file(file, ignored) ? BIO_new_file(file.c_str(), "rbe")
                                                                 : nullptr);
}

Certificates readCertificates(const std::filesystem::path& file)
{
    Certificates certificates(sk_X509_new_null());
    if (const Input input = open(file))
        while (X509* certificate = PEM_read_bio_X509(input.get(), nullptr, nullptr, nullptr))
            sk_X509_push(certificates.get(), certificate);
    return certificates;
}

Signature readSignature(const std::filesystem::path& file)
{
    std::error_code ignored;
    const Input input = open(file);
    if (!input || std::filesystem::file_size(file, ignored) > maxSignatureSize) return {};
    if (Signature der{d2i_CMS_bio(input.get(), nullptr)}) return der;
    if (BIO_seek(input.get(), 0) < 0) return {};
    return Signature(PEM_read_bio_CMS(input.get(), nullptr, nullptr, nullptr));
}

Verdict check(const std::filesystem::path& file, const std::filesystem::path& publisher)
{
    const Certificates anchors = readCertificates(publisher);
    if (sk_X509_num(anchors.get()) <= 0) return Verdict::NoPublisher;
    const Input content = open(file);
    if (!content) return Verdict::NoFile;
    const Signature signature = readSignature(signatureOf(file));
    if (!signature || CMS_is_detached(signature.get()) != 1) return Verdict::NoSignature;

    const Handle<X509_STORE, X509_STORE_free> store(X509_STORE_new());
    for (int i = 0; i < sk_X509_num(anchors.get()); ++i)
        X509_STORE_add_cert(store.get(), sk_X509_value(anchors.get(), i));
    // The publisher's certificate need not be a root. The default purpose, e-mail, rejects code-signing ones.
    X509_STORE_set_flags(store.get(), X509_V_FLAG_PARTIAL_CHAIN);
    X509_STORE_set_purpose(store.get(), X509_PURPOSE_ANY);

    if (CMS_verify(signature.get(), anchors.get(), store.get(), content.get(), nullptr, CMS_BINARY) == 1)
        return Verdict::Trusted;
    const int reason = ERR_GET_REASON(ERR_peek_last_error());
    return reason == CMS_R_CERTIFICATE_VERIFY_ERROR || reason == CMS_R_SIGNER_CERTIFICATE_NOT_FOUND
               ? Verdict::WrongSigner
               : Verdict::Altered;
}

} // namespace

std::filesystem::path signatureOf(const std::filesystem::path& file)
{
    return file.string() + ".p7s";
}

Verdict verify(const std::filesystem::path& file, const std::filesystem::path& publisher)
{
    const Verdict verdict = check(file, publisher);
    // Errors left in the thread's queue would be blamed on its next TLS call.
    ERR_clear_error();
    return verdict;
}

} // namespace vc::trust
