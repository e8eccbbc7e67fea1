// A running Mirthwell and what is known of it. The exports are in exports.cpp.
//
// One thread for each incoming channel calls the host's callbacks. They end when Mirthwell closes its status
// channel, and at the latest in stop().
#pragma once
#include "helpers/QorvARGateway/avatar.h"
#include "helpers/QorvARGateway/sender.h"
#include "platform/process/process.h"
#include <thread>

struct GatewayContext {
public:
    enum Event { Frame, Texture, Landmarks, Body, Hands, Mouse, EventCount };

    GatewayContext() { setDefaults(); }
    ~GatewayContext() { stop(); }

    // Replaces the Mirthwell that this gateway started before. The first word is the program.
    [[nodiscard]] bool start(std::vector<std::string> command);
    // Waits until Mirthwell is ready, but not after it has ended. Only for the thread that started it.
    [[nodiscard]] bool waitForStart();
    [[nodiscard]] bool waitUntilReady();

    ArResult send(const vc::argateway::Command& command);
    // Drops the frame when Mirthwell is busy.
    void sendFrame(const vc::argateway::Command& command);

    void setCallback(Event event, const GatewayCallback& callback);
    std::atomic<int>& value(int index) { return values_[std::size_t(index)]; }
    // Asks for the camera's two vectors.
    ArResult getCamera(ArVector& first, ArVector& second);

    vc::argateway::Requests requests;
    vc::argateway::Avatar avatar{requests};

private:
    using Record = vc::argateway::Record;
    struct Source;
    static const Source sources[];

    void stop();
    void endProgram();
    void setDefaults();
    std::uint32_t headerSize();
    void receive(const Source& source);
    void onClosed();
    template <class... Arguments>
    void call(Event event, Arguments... arguments);

    void onFrame(const Record& record);
    void onReady(const Record& record);
    void onStatus(const Record& record);
    void onCamera(const Record& record);
    void onExpressions(const Record& record) { avatar.onExpressions(record.body); }
    void onAvatarPicture(const Record& record);
    void onTexture(const Record& record);
    void onMouse(const Record& record);
    template <Event event>
    void onPoints(const Record& record);
    template <ArRequest kind>
    void onImage(const Record& record);

    std::atomic<bool> isReceiving_ = false;
    std::vector<std::jthread> receivers_;
    std::optional<vc::process::Child> program_;

    vc::argateway::Heartbeat heartbeat_;
    vc::argateway::Sender commands_{"ARCtrlData", heartbeat_};
    vc::argateway::Sender frames_{"ARExtImgData", heartbeat_};

    std::array<std::atomic<int>, vc::argateway::ValueCount> values_;
    std::vector<std::byte> frame_; // only its receiver uses it
    int lastMouseEvent_ = 0;       // the same

    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    std::array<GatewayCallback, EventCount> callbacks_{};
    std::uint32_t announcedHeaderSize_ = 0; // until Mirthwell is ready
    std::optional<std::array<ArVector, 2>> camera_;
};
