// A stand-in for the avatar program Mirthwell, which is not ours. It writes its arguments and every command
// as a line into the file MIRTHWELL_LOG, and responds to requests with small tables and pictures. The first
// argument of SetLostDetectionAction makes it misbehave; see `Action`.
#include "platform/channel/channel.h"
#include <atomic>
#include <csignal>
#include <cstring>
#include <fstream>
#include <iomanip>
#include <map>
#include <sys/prctl.h>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

enum Flag { Posted, Taken, Present, Closed, Done, Failed, Heartbeat };
enum Action { SendDamaged = 1, Fail, FallSilent, Close, SendEvents, Hang };

constexpr std::uint32_t headerSize = 40; // 7 bytes more than it needs
constexpr std::size_t recordOffset = 12;

using Bytes = std::vector<std::uint8_t>;

void append(Bytes& to, const void* data, std::size_t size)
{
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    to.insert(to.end(), bytes, bytes + size);
}

template <class... Numbers>
Bytes numbers(Numbers... values)
{
    const std::int32_t list[] = {std::int32_t(values)...};
    Bytes bytes(sizeof list);
    std::memcpy(bytes.data(), list, sizeof list);
    return bytes;
}

class Channel {
public:
    explicit Channel(const char* name) : channel_(vc::Channel::own(name, 1 << 20)) {}

    std::atomic_ref<std::uint8_t> flag(Flag flag) const { return std::atomic_ref(memory()[flag]); }
    std::uint32_t number(std::size_t offset) const
    {
        std::uint32_t value = 0;
        std::memcpy(&value, memory() + offset, sizeof value);
        return value;
    }
    std::uint8_t* memory() const { return reinterpret_cast<std::uint8_t*>(channel_.bytes().data()); }

    // Returns when the gateway has taken the record. `claimed` may claim another size for the body.
    void post(std::uint32_t type, int a, int b, const Bytes& body, std::uint32_t claimed = -1u) const
    {
        const std::uint32_t fields[] = {std::uint32_t(a),
                                        std::uint32_t(b),
                                        0,
                                        0,
                                        headerSize,
                                        std::min<std::uint32_t>(claimed, body.size()),
                                        type};
        std::uint8_t* const record = memory() + recordOffset;
        std::memcpy(record, "ARPD\x10", 5);
        std::memcpy(record + 5, fields, sizeof fields);
        if (claimed != -1u) std::memcpy(record + 25, &claimed, sizeof claimed);
        if (!body.empty()) std::memcpy(record + headerSize, body.data(), body.size());
        flag(Taken) = 0;
        flag(Posted) = 1;
        while (!flag(Taken)) std::this_thread::sleep_for(1ms);
    }

private:
    vc::Channel channel_;
};

class Mirthwell {
public:
    int run()
    {
        for (Channel* inlet : {&commands, &frames}) inlet->flag(Taken) = 1;
        at("ARReady").post(6, 0, 0, {});
        while (!isOver) {
            for (const Channel* inlet : {&commands, &frames})
                if (inlet->flag(Posted).exchange(0)) receive(*inlet);
            std::this_thread::sleep_for(1ms);
        }
        return 0;
    }

    std::ofstream log{std::getenv("MIRTHWELL_LOG"), std::ios::app};

private:
    const Channel& at(const char* name) { return channels.at(name); }

    void receive(const Channel& inlet)
    {
        const std::uint8_t* const record = inlet.memory() + recordOffset;
        const std::uint32_t length = inlet.number(recordOffset + 25), code = inlet.number(recordOffset + 29);
        const Bytes body(record + headerSize, record + headerSize + length);
        if (std::memcmp(record, "ARPD", 4) != 0 || inlet.number(8) != headerSize + length) log << "damaged ";
        log << code << ' ' << int(record[4]) << ' ';
        for (int i = 0; i < 4; ++i) log << int(inlet.number(recordOffset + 5 + 4 * i)) << ' ';
        for (const int byte : std::span(body).first(std::min<std::size_t>(body.size(), 64)))
            log << std::hex << std::setw(2) << std::setfill('0') << byte << std::dec;
        log << std::endl;

        if (code == 33 && body[0] == FallSilent) {
            inlet.flag(Heartbeat) = 1;
            inlet.flag(Taken) = 1;
            return;
        }
        if (code == 33 && body[0] == Hang) std::this_thread::sleep_for(1h);
        inlet.flag(Failed) = code == 33 && body[0] == Fail;
        inlet.flag(Done) = 1;
        inlet.flag(Taken) = 1;
        respond(code, body, int(inlet.number(recordOffset + 5)), int(inlet.number(recordOffset + 9)));
    }

    void respond(std::uint32_t code, const Bytes& body, int a, int b)
    {
        const Bytes picture{1, 1, 1, 1, 2, 2, 2, 2}; // two pixels, the lower one first
        switch (code) {
        case 2:
            return at("ARAvatar").post(1, a, b, Bytes(body.begin() + 2, body.end()));
        case 7:
            isOver = true;
            return;
        case 9:
            return loadAvatar(body.back() == 0 && body[body.size() - 2] == '!');
        case 14:
            return reportStatus(38, 1);
        case 24:
            return at("ARThumbnail").post(25, 1, 2, body[0] ? Bytes() : picture);
        case 26:
            return at("ARCameraParam").post(29, 0, 0, numbers(1, 2, 3, 4, 5, 6));
        case 33:
            return misbehave(body[0]);
        case 48:
            return at("ARSnapshot").post(49, 1, 2, picture);
        }
    }

    void reportStatus(std::size_t index, int result)
    {
        std::vector<std::int32_t> values(57);
        for (int i = 0; i < 57; ++i) values[i] = i == 18 || i == 37 || i == 38 ? 0 : 100 + i;
        values[index] = result;
        Bytes body;
        append(body, values.data(), values.size() * sizeof values[0]);
        at("ARStatusData").post(8, 0, 0, body);
    }

    void loadAvatar(bool isBroken)
    {
        reportStatus(37, isBroken ? -3 : 1);
        if (isBroken) return;

        Bytes expressions;
        for (const auto& [name, value] : {std::pair("smile", 30), std::pair("frown", 40)}) {
            char padded[32] = {};
            std::strcpy(padded, name);
            append(expressions, padded, sizeof padded);
            append(expressions, &value, sizeof value);
        }
        for (int i = 0; i < 5; ++i) at("ARExpresTbl").post(30, 0, 0, expressions);

        // One group with one accessory, "hat", that has three bytes of data.
        Bytes picture{9, 9, 9, 9};
        const Bytes counts[] = {numbers(1), Bytes(32, 5), numbers(1)};
        for (const Bytes& part : counts) append(picture, part.data(), part.size());
        Bytes hat(160);
        std::memcpy(hat.data(), u"hat", 6);
        hat[128] = 3;
        hat[156] = 77;
        append(picture, hat.data(), hat.size());
        append(picture, "abc", 3);
        at("ARAvatarSnapshot").post(49, 1, 1, picture);
    }

    void misbehave(int action)
    {
        if (action == SendDamaged) {
            at("ARAvatar").post(1, 100000, 100000, Bytes(64));       // a picture larger than its body
            at("ARAvatar").post(1, -1, -1, Bytes(64));               // sizes that overflow
            at("ARAvatar").post(1, 1, 1, Bytes(4), 0xfffffff0);      // a body larger than the channel
            at("ARLandmarksData").post(23, 0, 0, Bytes(8), 1 << 20); // one that ends just behind it
            at("ARStatusData").post(8, 0, 0, Bytes(56 * 4));         // one value short
            at("ARExpresTbl").post(30, 0, 0, Bytes(35));
            at("ARAvatarSnapshot").post(49, 1, 1, numbers(0, -1, -1, -1));
            at("ARAvatarSnapshot").post(49, 1, 1, numbers(0, 0x08000001, 5, 5)); // overflows 32 bits
        } else if (action == Close) {
            at("ARStatusData").flag(Closed) = 1;
        } else if (action == SendEvents) {
            for (const int kind : {1, 1, 2, 2, 3, 1})
                at("ARMouseEvents").post(54, 0, 0, numbers(kind, 7, 8, 9));
            at("ARLandmarksData").post(23, 0, 0, Bytes(24));
            at("ARBodyData").post(40, 0, 0, Bytes(16));
            at("ARHandsData").post(39, 0, 0, Bytes(8));
            at("ARHandsData").post(40, 0, 0, Bytes(8)); // the wrong type
            at("D3D11Tex").post(58, 0, 0, numbers(1234, 0));
        }
    }

    std::map<std::string, Channel> channels = [] {
        std::map<std::string, Channel> made;
        for (const char* name : {"ARAvatar", "ARReady", "ARStatusData", "ARLandmarksData", "ARThumbnail",
                                 "ARCameraParam", "ARExpresTbl", "ARBodyData", "ARHandsData", "ARSnapshot",
                                 "ARMouseEvents", "ARAvatarSnapshot", "D3D11Tex"})
            made.emplace(name, Channel(name));
        return made;
    }();
    Channel commands{"ARCtrlData"}, frames{"ARExtImgData"};
    bool isOver = false;
};

} // namespace

int main(int count, char** arguments)
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    Mirthwell mirthwell;
    mirthwell.log << "start";
    for (int i = 1; i < count; ++i) mirthwell.log << ' ' << arguments[i];
    mirthwell.log << std::endl;
    return mirthwell.run();
}
