/* Encrypts and decrypts whole buffers: the suite's data files (sticker effects, models) are installed
 * encrypted. AES-256 in CBC mode with PKCS#7 padding and nothing around it; key and initialisation
 * vector come from a passphrase (EVP_BytesToKey: SHA-1, 5 rounds, the salt below), so the same text
 * gives the same cipher text. There is no checksum: a wrong passphrase fails on the padding in all but
 * one of 256 cases, and whoever parses the text must expect garbage.
 *
 * All functions answer 0, or -1 and leave their outputs alone. One thread at a time for each handle. */
#pragma once
#include "platform/api.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Changing it makes every file that was encrypted before unreadable. */
#define QVX_CRYPTO_SALT "\x5b\xd1\x07\x9e\x36\xc8\xf2\x4a"

typedef struct QvxAesCrypto QvxAesCrypto;

/* The passphrase is any bytes. On failure *handle becomes null. */
VC_API int initQvxAesCrypto(QvxAesCrypto** handle, const void* passphrase, int length);
VC_API void unInitQvxAesCrypto(QvxAesCrypto* handle);

/* *out is released with freeQvxCrypto. */
VC_API int encryptQvxAes(QvxAesCrypto* handle, const void* data, int length, void** out, int* outLength);
VC_API int decryptQvxAes(QvxAesCrypto* handle, const void* data, int length, void** out, int* outLength);
VC_API void freeQvxCrypto(void* buffer);

#ifdef __cplusplus
}
#endif
