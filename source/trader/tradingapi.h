#pragma once

#include "client/clientapi.h"
#include "trader/trader.h"

namespace KeloBase {

/// What the interface objects of both trader libraries have in common. A library derives from it and adds its requests,
/// which `requests.h` makes one line each.
template <class Api, class Spi, class ResumeType>
class TradingApi : public ClientApi<Api, Spi, Trader> {
public:
    void Init() final { this->init(); }
    void SubscribePrivateTopic(ResumeType type) final { this->subscribe_private(Resume{type}); }
    void SubscribePublicTopic(ResumeType type) final { this->subscribe_public(Resume{type}); }

protected:
    using ClientApi<Api, Spi, Trader>::ClientApi;
};

}  // namespace KeloBase
