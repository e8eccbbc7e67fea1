#include "publisher.h"
#include <fstream>

namespace vc::harness {

Publisher::Publisher(const Publisher* issuer)
{
    std::vector<std::string> command({"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt",
                                      "ec_paramgen_curve:prime256v1", "-nodes", "-days", "1", "-addext",
                                      "extendedKeyUsage=codeSigning", "-keyout", key(), "-out", certificate(),
                                      "-subj", issuer ? "/CN=Test Releases" : "/CN=Test Publisher"});
    if (issuer) command.insert(command.end(), {"-CA", issuer->certificate(), "-CAkey", issuer->key()});
    outputOf(command);
}

void Publisher::sign(const std::filesystem::path& file, const std::vector<std::string>& options) const
{
    std::vector<std::string> command({"openssl", "cms", "-sign", "-binary", "-in", file, "-signer",
                                      certificate(), "-inkey", key(), "-outform", "DER", "-out",
                                      file.string() + ".p7s"});
    command.insert(command.end(), options.begin(), options.end());
    outputOf(command);
}

std::string Publisher::signature(const std::string& content) const
{
    std::ofstream(m_folder / "content") << content;
    sign(m_folder / "content");
    return contents(m_folder / "content.p7s");
}

} // namespace vc::harness
