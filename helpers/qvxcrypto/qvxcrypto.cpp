#include "helpers/qvxcrypto/qvxcrypto.h"
#include <climits>
#include <cstdlib>
#include <memory>
#include <new>
#include <openssl/evp.h>

namespace {

constexpr int keySize = 32, blockSize = 16, rounds = 5;

struct FreeContext {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};
using Context = std::unique_ptr<EVP_CIPHER_CTX, FreeContext>;

struct FreeBuffer {
    void operator()(void* buffer) const { std::free(buffer); }
};

} // namespace

struct QvxAesCrypto {
    Context encrypt{EVP_CIPHER_CTX_new()};
    Context decrypt{EVP_CIPHER_CTX_new()};

    bool setUp(const void* passphrase, int length)
    {
        unsigned char key[EVP_MAX_KEY_LENGTH], vector[EVP_MAX_IV_LENGTH];
        const auto* salt = reinterpret_cast<const unsigned char*>(QVX_CRYPTO_SALT);
        const EVP_CIPHER* cipher = EVP_aes_256_cbc();
        return encrypt && decrypt &&
               EVP_BytesToKey(cipher, EVP_sha1(), salt, static_cast<const unsigned char*>(passphrase), length,
                              rounds, key, vector) == keySize &&
               EVP_EncryptInit_ex(encrypt.get(), cipher, nullptr, key, vector) == 1 &&
               EVP_DecryptInit_ex(decrypt.get(), cipher, nullptr, key, vector) == 1;
    }
};

namespace {

int convert(EVP_CIPHER_CTX* context, const void* data, int length, void** out, int* outLength)
{
    if (!data || length < 1 || length > INT_MAX - blockSize || !out || !outLength) return -1;
    std::unique_ptr<void, FreeBuffer> buffer(std::malloc(static_cast<std::size_t>(length) + blockSize));
    auto* bytes = static_cast<unsigned char*>(buffer.get());
    int body = 0, tail = 0;
    // Reset without key or IV: every buffer restarts from those of the handle.
    if (!bytes || EVP_CipherInit_ex(context, nullptr, nullptr, nullptr, nullptr, -1) != 1 ||
        EVP_CipherUpdate(context, bytes, &body, static_cast<const unsigned char*>(data), length) != 1 ||
        EVP_CipherFinal_ex(context, bytes + body, &tail) != 1)
        return -1;
    *out = buffer.release();
    *outLength = body + tail;
    return 0;
}

} // namespace

int initQvxAesCrypto(QvxAesCrypto** handle, const void* passphrase, int length)
{
    if (!handle) return -1;
    *handle = nullptr;
    if (!passphrase || length < 1) return -1;
    std::unique_ptr<QvxAesCrypto> crypto(new (std::nothrow) QvxAesCrypto);
    if (!crypto || !crypto->setUp(passphrase, length)) return -1;
    *handle = crypto.release();
    return 0;
}

void unInitQvxAesCrypto(QvxAesCrypto* handle)
{
    delete handle;
}

int encryptQvxAes(QvxAesCrypto* handle, const void* data, int length, void** out, int* outLength)
{
    return handle ? convert(handle->encrypt.get(), data, length, out, outLength) : -1;
}

int decryptQvxAes(QvxAesCrypto* handle, const void* data, int length, void** out, int* outLength)
{
    return handle && length % blockSize == 0 ? convert(handle->decrypt.get(), data, length, out, outLength)
                                             : -1;
}

void freeQvxCrypto(void* buffer)
{
    std::free(buffer);
}
