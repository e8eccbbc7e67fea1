#include "platform/secrets/secrets.h"
#include "platform/log/log.h"
#include "platform/secrets/key.h"
#include <memory>
#include <mutex>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <vector>

namespace vc::secrets {
namespace {

constexpr std::string_view prefix = "protected:1:";
constexpr std::size_t nonceSize = 12, tagSize = 16;

using Bytes = std::vector<unsigned char>;
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

std::string toBase64(const Bytes& bytes)
{
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
    text.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes.data(),
                                static_cast<int>(bytes.size())));
    return text;
}

std::optional<Bytes> fromBase64(std::string_view text)
{
    Bytes bytes(text.size() / 4 * 3 + 1);
    int size = EVP_DecodeBlock(bytes.data(), reinterpret_cast<const unsigned char*>(text.data()),
                               static_cast<int>(text.size()));
    if (size < 0 || text.size() % 4 != 0) return {};
    // OpenSSL includes the padding bytes in the length.
    while (size > 0 && !text.empty() && text.back() == '=') {
        --size;
        text.remove_suffix(1);
    }
    bytes.resize(static_cast<std::size_t>(size));
    return bytes;
}

// Nonce, cipher text, tag.
std::optional<Bytes> seal(const Key& key, std::string_view text)
{
    Bytes out(nonceSize + text.size() + tagSize);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    const bool sealed =
        cipher && RAND_bytes(out.data(), nonceSize) == 1 &&
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), out.data()) == 1 &&
        EVP_EncryptUpdate(cipher.get(), out.data() + nonceSize, &size,
                          reinterpret_cast<const unsigned char*>(text.data()),
                          static_cast<int>(text.size())) == 1 &&
        EVP_EncryptFinal_ex(cipher.get(), out.data() + nonceSize + size, &size) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagSize, &out[out.size() - tagSize]) == 1;
    return sealed ? std::optional(std::move(out)) : std::nullopt;
}

std::optional<std::string> unseal(const Key& key, Bytes& sealed)
{
    if (sealed.size() < nonceSize + tagSize) return {};
    std::string text(sealed.size() - nonceSize - tagSize, '\0');
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    auto* out = reinterpret_cast<unsigned char*>(text.data());
    const bool opened =
        cipher &&
        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), sealed.data()) == 1 &&
        EVP_DecryptUpdate(cipher.get(), out, &size, &sealed[nonceSize], static_cast<int>(text.size())) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagSize, &sealed[sealed.size() - tagSize]) ==
            1 &&
        EVP_DecryptFinal_ex(cipher.get(), out + size, &size) == 1;
    return opened ? std::optional(std::move(text)) : std::nullopt;
}

// Nobody may store a new value between reading a plain text and protecting it.
std::mutex& storing()
{
    static std::mutex& mutex = *new std::mutex;
    return mutex;
}

} // namespace

bool isProtected(std::string_view stored)
{
    return stored.starts_with(prefix);
}

std::optional<std::string> protect(std::string_view text)
{
    if (text.empty()) return "";
    const auto key = userKey();
    const auto sealed = key ? seal(*key, text) : std::nullopt;
    if (!sealed) return {};
    return std::string(prefix) + toBase64(*sealed);
}

std::optional<std::string> reveal(std::string_view stored)
{
    if (stored.empty()) return "";
    if (!isProtected(stored)) return {};
    auto sealed = fromBase64(stored.substr(prefix.size()));
    const auto key = userKey();
    return sealed && key ? unseal(*key, *sealed) : std::nullopt;
}

bool set(settings::Store& store, std::string_view key, std::string_view text)
{
    const auto stored = protect(text);
    if (!stored) return false;
    std::lock_guard lock(storing());
    store.set(key, *stored);
    return true;
}

std::string get(settings::Store& store, std::string_view key)
{
    std::lock_guard lock(storing());
    std::string stored = store.get(key, "");
    if (!stored.empty() && !isProtected(stored)) {
        if (const auto safe = protect(stored)) store.set(key, *safe);
        return stored;
    }
    auto text = reveal(stored);
    if (!text) VC_LOG(Warning, "%.*s cannot be read any more", static_cast<int>(key.size()), key.data());
    return text.value_or("");
}

} // namespace vc::secrets
