#pragma once

#include <type_traits>

#include "client/client.h"

namespace KeloBase {

/// Joins a library's public interface `Api` and callback class `Spi` to its `Core`: the methods that all libraries
/// have under the same names.
template <class Api, class Spi, class Core>
class ClientApi : public Api, public Core {
    static_assert(std::is_base_of_v<Client, Core>);

public:
    void Release() final {
        this->shut_down();
        delete this;
    }

    int Join() final {
        this->join();
        return 0;
    }

    void RegisterFront(char* addresses) final { this->register_front(addresses); }
    void RegisterNameServer(char* addresses) final { this->register_name_server(addresses); }
    void RegisterSpi(Spi* spi) final { this->register_spi(spi); }

protected:
    using Core::Core;

    void on_front_connected() final {
        if (Spi* spi = this->template get_spi<Spi>()) spi->OnFrontConnected();
    }

    // Not when `Release` has cut short what came before the loss.
    void on_front_disconnected(int reason) final {
        if (!this->callback_reactor().is_running()) return;
        if (Spi* spi = this->template get_spi<Spi>()) spi->OnFrontDisconnected(reason);
    }
};

}  // namespace KeloBase
