#include "helpers/qvxcrypto/qvxcrypto.h"
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <openssl/sha.h>
#include <sstream>

namespace {

const std::string passphrase("pass\0phrase", 11);

struct Crypto {
    explicit Crypto(const std::string& passphrase)
    {
        EXPECT_EQ(initQvxAesCrypto(&handle, passphrase.data(), static_cast<int>(passphrase.size())), 0);
    }
    ~Crypto() { unInitQvxAesCrypto(handle); }

    // "failed" when the call failed and left its outputs alone.
    std::string run(decltype(encryptQvxAes) work, const std::string& data)
    {
        void* const untouched = this;
        void* out = untouched;
        int length = -7;
        if (work(handle, data.data(), static_cast<int>(data.size()), &out, &length) != 0)
            return out == untouched && length == -7 ? "failed" : "failed and changed its outputs";
        std::string result(static_cast<const char*>(out), static_cast<std::size_t>(length));
        freeQvxCrypto(out);
        return result;
    }

    QvxAesCrypto* handle = nullptr;
};

std::string hex(const std::string& bytes)
{
    std::string text;
    char digits[3];
    for (const unsigned char byte : bytes)
        text.append(digits, std::snprintf(digits, sizeof digits, "%02x", byte));
    return text;
}

// The documented file format, computed independently of the library's key derivation.
std::string keyAndVector(const std::string& passphrase)
{
    std::string all, block;
    while (all.size() < 48) {
        block += passphrase + QVX_CRYPTO_SALT;
        for (int round = 0; round < 5; ++round) {
            unsigned char digest[SHA_DIGEST_LENGTH];
            SHA1(reinterpret_cast<const unsigned char*>(block.data()), block.size(), digest);
            block.assign(reinterpret_cast<char*>(digest), sizeof digest);
        }
        all += block;
    }
    return all;
}

} // namespace

TEST(Crypto, OpensslReadsWhatItWrote)
{
    std::string text(100'000, '\0');
    for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(i * i >> 3);
    char folder[] = "/tmp/vc-crypto-XXXXXX";
    const std::filesystem::path home = mkdtemp(folder);
    std::ofstream(home / "encrypted") << Crypto(passphrase).run(encryptQvxAes, text);

    const std::string derived = keyAndVector(passphrase);
    const std::string command = "openssl enc -d -aes-256-cbc -K " + hex(derived.substr(0, 32)) + " -iv " +
                                hex(derived.substr(32, 16)) + " -in " + (home / "encrypted").string() +
                                " -out " + (home / "plain").string();
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    std::stringstream plain;
    plain << std::ifstream(home / "plain").rdbuf();
    EXPECT_EQ(plain.str(), text);
    std::filesystem::remove_all(home);
}

TEST(Crypto, RoundTripsEveryLengthOnOneHandle)
{
    Crypto crypto(passphrase), other("another");
    for (const std::size_t length : {1u, 15u, 16u, 17u, 4096u, 100'001u}) {
        const std::string text(length, 'x');
        const std::string encrypted = crypto.run(encryptQvxAes, text);
        EXPECT_EQ(encrypted.size(), length / 16 * 16 + 16);
        EXPECT_EQ(crypto.run(encryptQvxAes, text), encrypted);
        EXPECT_EQ(crypto.run(decryptQvxAes, encrypted), text);
        EXPECT_EQ(crypto.run(decryptQvxAes, encrypted + "!"), "failed");
        EXPECT_EQ(other.run(decryptQvxAes, encrypted), "failed");
        EXPECT_EQ(crypto.run(decryptQvxAes, encrypted), text) << "after a failure";
    }
}

TEST(Crypto, RefusesWhatIsMissing)
{
    QvxAesCrypto* handle = reinterpret_cast<QvxAesCrypto*>(1);
    EXPECT_EQ(initQvxAesCrypto(&handle, nullptr, 4), -1);
    EXPECT_EQ(handle, nullptr);
    EXPECT_EQ(initQvxAesCrypto(&handle, "x", 0), -1);
    Crypto crypto(passphrase);
    EXPECT_EQ(crypto.run(encryptQvxAes, ""), "failed");
    EXPECT_EQ(crypto.run(decryptQvxAes, ""), "failed");
    void* out = nullptr;
    EXPECT_EQ(encryptQvxAes(crypto.handle, "x", 1, &out, nullptr), -1);
    EXPECT_EQ(encryptQvxAes(nullptr, "x", 1, &out, nullptr), -1);
    freeQvxCrypto(nullptr);
    unInitQvxAesCrypto(nullptr);
}
