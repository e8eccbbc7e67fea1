#include "platform/settings/ini.h"
#include "platform/text/text.h"
#include <charconv>
#include <cstdint>
#include <cstdio>

namespace vc::settings {
namespace {

bool isHex(char c)
{
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}
bool isPlain(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
           c == '-' || c == '.';
}

// Escapes are UTF-16 units: two can form one character.
class Utf8 {
public:
    explicit Utf8(std::string& out) : out_(out) {}

    void append(std::uint32_t unit)
    {
        if (unit >= 0xD800 && unit < 0xDC00) {
            high_ = unit;
            return;
        }
        if (unit >= 0xDC00 && unit < 0xE000 && high_)
            unit = 0x10000 + ((high_ - 0xD800) << 10) + (unit - 0xDC00);
        high_ = 0;
        if (unit < 0x80) {
            out_.push_back(static_cast<char>(unit));
        } else if (unit < 0x800) {
            out_.push_back(static_cast<char>(0xC0 | unit >> 6));
            tail(unit, 1);
        } else if (unit < 0x10000) {
            out_.push_back(static_cast<char>(0xE0 | unit >> 12));
            tail(unit, 2);
        } else {
            out_.push_back(static_cast<char>(0xF0 | (unit >> 18 & 7)));
            tail(unit, 3);
        }
    }

private:
    void tail(std::uint32_t code, int bytes)
    {
        while (bytes-- > 0) out_.push_back(static_cast<char>(0x80 | (code >> (6 * bytes) & 0x3F)));
    }

    std::string& out_;
    std::uint32_t high_ = 0;
};

// Decodes the character at `at` and advances past it. An invalid UTF-8 byte stands for itself.
std::uint32_t nextCharacter(std::string_view text, std::size_t& at)
{
    const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned lead = byte(at);
    const int length = lead < 0xC2 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF5 ? 4 : 1;
    std::uint32_t code = length == 1 ? lead : lead & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        if (at + i >= text.size() || (byte(at + i) & 0xC0) != 0x80) return byte(at++);
        code = code << 6 | (byte(at + i) & 0x3F);
    }
    at += length;
    return code;
}

void appendKey(std::string& out, std::string_view key)
{
    char escape[8];
    const auto unit = [&](std::uint32_t value) {
        out.append(escape, std::snprintf(escape, sizeof escape, value > 0xFF ? "%%U%04X" : "%%%02X", value));
    };
    for (std::size_t at = 0; at < key.size();) {
        if (isPlain(key[at])) {
            out.push_back(key[at++]);
        } else if (key[at] == '/') {
            out.push_back('\\');
            ++at;
        } else {
            const std::uint32_t code = nextCharacter(key, at);
            if (code >= 0x10000) unit(0xD800 + ((code - 0x10000) >> 10));
            unit(code >= 0x10000 ? 0xDC00 + (code & 0x3FF) : code);
        }
    }
}

std::string readKey(std::string_view text)
{
    std::string key;
    Utf8 decoded(key);
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t digits = text.substr(at).starts_with("%U") ? 4 : 2;
        const std::size_t begin = at + (digits == 4 ? 2 : 1);
        std::uint32_t unit = 0;
        if (text[at] == '%' && begin + digits <= text.size() &&
            std::from_chars(&text[begin], &text[begin] + digits, unit, 16).ptr == &text[begin] + digits) {
            decoded.append(unit);
            at = begin + digits;
        } else {
            key.push_back(text[at] == '\\' ? '/' : text[at]);
            ++at;
        }
    }
    return key;
}

void appendText(std::string& out, std::string_view text)
{
    const bool quoted = text.empty() || text.front() == ' ' || text.back() == ' ' ||
                        text.find_first_of(";,=\"") != std::string_view::npos;
    if (quoted) out.push_back('"');
    bool afterEscape = false; // an escape takes every hexadecimal digit that follows
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < 0x20 || byte == 0x7F || (afterEscape && isHex(c))) {
            char escape[8];
            out.append(escape, std::snprintf(escape, sizeof escape, "\\x%x", byte));
            afterEscape = true;
            continue;
        }
        afterEscape = false;
        if (c == '"' || c == '\\') out.push_back('\\');
        out.push_back(c);
    }
    if (quoted) out.push_back('"');
}

void appendLine(std::string& out, std::string_view key, const Value& value)
{
    appendKey(out, key);
    out.push_back('=');
    if (value.empty()) out.append("@Invalid()");
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (i) out.append(", ");
        // A lone empty text needs no quotes.
        if (value.size() > 1 || !value[i].empty()) appendText(out, value[i]);
    }
    out.push_back('\n');
}

// Reads the value at `at` and advances past its line.
class ValueReader {
public:
    ValueReader(std::string_view text, std::size_t& at) : text_(text), at_(at) {}

    Value read()
    {
        skipSpaces();
        for (; at_ < text_.size(); ++at_) {
            const char c = text_[at_];
            if (c == '\n' && !quoted_) break;
            if (c == '"') {
                quoted_ = !quoted_;
                keep_ = part_.size();
            } else if (c == '\\' && at_ + 1 < text_.size()) {
                ++at_;
                escape();
                keep_ = part_.size();
            } else if (c == ',' && !quoted_) {
                finishPart();
                ++at_;
                skipSpaces();
                --at_;
            } else {
                part_.push_back(c);
                if (quoted_ || (c != ' ' && c != '\t' && c != '\r')) keep_ = part_.size();
            }
        }
        ++at_;
        finishPart();
        if (value_.size() == 1 && value_[0] == "@Invalid()") value_.clear();
        return std::move(value_);
    }

private:
    void skipSpaces()
    {
        while (at_ < text_.size() && (text_[at_] == ' ' || text_[at_] == '\t')) ++at_;
    }

    void finishPart()
    {
        part_.resize(keep_);
        value_.push_back(std::move(part_));
        part_.clear();
        keep_ = 0;
    }

    void escape()
    {
        constexpr std::string_view names = "abfnrtv", meanings = "\a\b\f\n\r\t\v";
        const char c = text_[at_];
        if (const auto found = names.find(c); found != names.npos) {
            part_.push_back(meanings[found]);
        } else if (c == 'x' || (c >= '0' && c <= '7')) {
            std::uint32_t unit = 0;
            const char* begin = &text_[at_] + (c == 'x');
            const auto end = std::from_chars(begin, text_.data() + text_.size(), unit, c == 'x' ? 16 : 8).ptr;
            escaped_.append(unit);
            at_ = static_cast<std::size_t>(end - text_.data()) - 1;
        } else if (c != '\n') { // which only continues the line
            part_.push_back(c);
        }
    }

    std::string_view text_;
    std::size_t& at_;
    Value value_;
    std::string part_;
    std::size_t keep_ = 0; // trailing spaces are dropped unless quoted
    bool quoted_ = false;
    Utf8 escaped_{part_};
};

// "[General]" holds the keys without a group; a group of that name is "[%General]".
bool isGeneral(std::string_view section)
{
    const ByKey less;
    return !less(section, "general") && !less("general", section);
}

} // namespace

std::string toIni(const Tree& tree)
{
    std::string out;
    for (const auto& [key, value] : tree) {
        if (key.find('/') != key.npos) continue;
        if (out.empty()) out.append("[General]\n");
        appendLine(out, key, value);
    }
    std::string_view section;
    for (const auto& [key, value] : tree) {
        const std::size_t slash = key.find('/');
        if (slash == key.npos) continue;
        const std::string_view group = std::string_view(key).substr(0, slash);
        if (group != section) {
            section = group;
            out.append(out.empty() ? "[" : "\n[");
            if (isGeneral(group)) out.push_back('%');
            appendKey(out, group);
            out.append("]\n");
        }
        appendLine(out, std::string_view(key).substr(slash + 1), value);
    }
    return out;
}

Tree fromIni(std::string_view text)
{
    Tree tree;
    std::string section;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t lineEnd = std::min(text.find('\n', at), text.size());
        const std::string_view line = text.substr(at, lineEnd - at);
        const std::string_view content = text::trimmed(line);
        const std::size_t equals = line.find('=');
        if (content.starts_with('[')) {
            const std::string_view name = text::trimmed(content.substr(1, content.find(']') - 1));
            const bool escaped = name.starts_with('%') && isGeneral(name.substr(1));
            section = isGeneral(name) ? "" : readKey(name.substr(escaped)) + "/";
        } else if (!content.empty() && content[0] != ';' && equals != line.npos) {
            at += equals + 1;
            Value value = ValueReader(text, at).read();
            const std::string key = normalized(section + readKey(text::trimmed(line.substr(0, equals))));
            if (!key.empty()) put(tree, key, std::move(value));
            continue;
        }
        at = lineEnd + 1;
    }
    return tree;
}

} // namespace vc::settings
