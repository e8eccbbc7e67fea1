// Collects what Mirthwell reports about an avatar while and after it loads: its expressions, its picture and
// its accessories. The load is complete once all that was asked for has arrived. Any thread may call.
#pragma once
#include "helpers/QorvARGateway/requests.h"
#include <span>
#include <string>

namespace vc::argateway {

class Avatar {
public:
    explicit Avatar(Requests& requests) : requests_(requests) {}

    // Returns false when there is nothing to load; the callback then gets the reason.
    [[nodiscard]] bool beginLoad(const wchar_t* path, const Requests::Callback& callback);
    void onLoadResult(int result);
    void onExpressions(std::span<const std::byte> table);
    void onPicture(std::shared_ptr<const Image> picture, std::span<const std::byte> accessories);
    void reset();

    bool hasExpressions() const; // true once their table has settled
    int expressionCount();       // 0 before
    // Fills in as many as expressionCount() last returned. Returns false if one of them is not null.
    bool getExpressionNames(const char** names);
    std::optional<int> expressionValue(std::string_view name) const;

    const ArAccessoryTable* accessories();
    int accessoryIndex(const wchar_t* name) const; // -1 if there is none
    void changeAccessory(int index, const ArAccessoryInfo& info);

private:
    struct Expression {
        std::string name;
        int value;
    };
    using Expressions = std::vector<Expression>;
    struct Accessories;

    static std::shared_ptr<Accessories> parse(std::span<const std::byte> table);
    void forget();
    void finishLoad();
    bool isSettled() const;
    void lend(std::shared_ptr<const void> object);

    Requests& requests_;
    mutable std::mutex mutex_;
    std::wstring path_; // of the last avatar
    bool isAccepted_ = false, wantsPicture_ = false;
    int receptions_ = 0;               // of the expression table
    std::size_t knownExpressions_ = 0; // by the host
    std::shared_ptr<const Expressions> expressions_;
    std::shared_ptr<const Image> picture_;
    std::shared_ptr<Accessories> accessories_;
    std::vector<std::shared_ptr<const void>> lent_; // what the host may still look at
};

} // namespace vc::argateway
