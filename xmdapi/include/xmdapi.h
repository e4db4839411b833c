// The market-data interface. C++11 or later; link with -lxmdapi.
//
//     using namespace KELOLEV1API;
//     class Program : public CKELOVazuXMdSpi {
//         void OnFrontConnected() override { api->ReqUserLogin(&login, 1); }
//         void OnRspUserLogin(...) override { if (info->ErrorID == 0) api->SubscribeMarketData(codes, 2, '1'); }
//         void OnRtnMarketData(CKELOVazuMarketDataField* snapshot) override { ... }
//     } program;
//
//     char address[] = "tcp://10.0.0.1:7402";
//     api = CKELOVazuXMdApi::CreateVazuXMdApi('1', '1');
//     api->RegisterSpi(&program);
//     api->RegisterFront(address);
//     api->Init(nullptr);
//     ...
//     api->Release();
//
// The same program hears a multicast group when it is created with mode '2' and calls RegisterMulticast instead.
//
//                                  TCP mode                             multicast mode
//     level-1 data comes from      a front                              a multicast group
//     RapidMarketData comes from   a derive server, or a derive group   a derive group
//     login and subscriptions      go to the front, which answers       stay in the library, which filters and answers
//     the two Simplify kinds       exist                                return -1
//     inquiries, connection info   exist                                return -1
//
// Texts from the library and the platform are in GBK.
#pragma once

#include "xmdapi_struct.h"

namespace KELOLEV1API {

/// What you hear. Override what you need.
///
/// When: OnRsp... answers a request of yours; ErrorID 0 in its RspInfo is success. OnRtn... brings what you subscribed
/// to, in the order in which its source sent it.
///
/// Where: all callbacks run on one thread of the library, one at a time. A slow one loses nothing, since other threads
/// go on receiving; for multicast see RegisterMulticast. But nothing is skipped or combined either: all that follows
/// comes late, and waits in memory without a limit. If you cannot keep up for long, copy the record and work on a
/// thread of your own.
///
/// How long: pointers are valid until the callback returns; copy what you keep. Only an inquiry's row can be null.
/// Every text is terminated.
///
/// What you may call from a callback: everything but Release and Join. Let no exception escape.
class CKELOVazuXMdSpi {
public:
    /// The connection to a front is up, or the level-1 group has delivered its first datagram; for the first time or
    /// again. Nobody is logged in: call ReqUserLogin now. A login that comes when the front has closed the connection
    /// again can be lost with it. What comes before you subscribe can be lost too.
    virtual void OnFrontConnected() {}

    /// The connection is lost or the level-1 group has fallen silent, and the login has ended. All that was received
    /// before has been delivered, except from a derive group, which goes its own way. The library connects or joins
    /// again by itself; after the next login, subscribe again:
    ///   - in TCP mode to everything, RapidMarketData from a derive server included;
    ///   - in multicast mode to MarketData, PHMarketData, SpecialMarketData and SPMarketData.
    /// A group's other subscriptions stay, and so do a derive group's; repeating them does no harm.
    ///   -1 the group sent nothing for six seconds
    ///   -4 receive error      -5 send error      -12 nothing received for 10 to 20 s       -15 closed by the front
    ///   -6, -7, -8, -9, -11 a package that breaks the protocol                             -16 nothing could be sent
    virtual void OnFrontDisconnected(int /*reason*/) {}

    /// How the connection looks from both ends.
    virtual void OnRspGetConnectionInfo(CKELOVazuConnectionInfoField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// With ErrorID 0 you are logged in, and may subscribe from this very callback. If the connection is lost already,
    /// that returns -1 and OnFrontDisconnected follows.
    virtual void OnRspUserLogin(CKELOVazuRspUserLoginField*, CKELOVazuRspInfoField*, int /*request_id*/) {}
    virtual void OnRspUserLogout(CKELOVazuUserLogoutField*, CKELOVazuRspInfoField*, int /*request_id*/) {}

    /// A front answers once for each security or market. In multicast mode the library answers once for each call, with
    /// an empty record and ErrorID 0, before the data that the call lets through.
    virtual void OnRspSubMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubPHMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubPHMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubSpecialMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSpecialMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubSimplifyMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSimplifyMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubIOPV(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubIOPV(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubSecurityStatus(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSecurityStatus(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubMarketStatus(CKELOVazuSpecificMarketField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubMarketStatus(CKELOVazuSpecificMarketField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubImcParams(CKELOVazuSpecificMarketField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubImcParams(CKELOVazuSpecificMarketField*, CKELOVazuRspInfoField*) {}

    /// The answers to inquiries: one call for each row with `is_last` false, then one with a null row and `is_last`
    /// true. An inquiry that is lost with its connection is never ended.
    virtual void OnRspInquiryMarketDataMirror(CKELOVazuMarketDataField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                              bool /*is_last*/) {}
    virtual void OnRspInquiryPHMarketDataMirror(CKELOVazuPHMarketDataField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                                bool /*is_last*/) {}
    virtual void OnRspInquirySpecialMarketDataMirror(CKELOVazuSpecialMarketDataField*, CKELOVazuRspInfoField*,
                                                     int /*request_id*/, bool /*is_last*/) {}

    /// The SP kinds, in the same way.
    virtual void OnRspSubSPMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSPMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubSPSimplifyMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSPSimplifyMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubSPSecurityStatus(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSPSecurityStatus(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspSubSPMarketStatus(CKELOVazuSpecificMarketField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubSPMarketStatus(CKELOVazuSpecificMarketField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspInquirySPMarketDataMirror(CKELOVazuMarketDataField*, CKELOVazuRspInfoField*, int /*request_id*/,
                                                bool /*is_last*/) {}

    /// Always the whole snapshot of a security. A group sends it whole. A front may send only what has changed, and the
    /// library adds that to what it last knew of the security, also from OnRtnSPMarketData or from before a lost
    /// connection: what the front does not repeat after that is old. A member that was never sent is zero.
    virtual void OnRtnMarketData(CKELOVazuMarketDataField*) {}

    /// These come as they were sent.
    virtual void OnRtnPHMarketData(CKELOVazuPHMarketDataField*) {}
    virtual void OnRtnSpecialMarketData(CKELOVazuSpecialMarketDataField*) {}
    virtual void OnRtnSimplifyMarketData(CKELOVazuSimplifyMarketDataField*) {}
    virtual void OnRtnIOPV(CKELOVazuIOPVField*) {}
    virtual void OnRtnSecurityStatus(CKELOVazuSecurityStatusField*) {}
    virtual void OnRtnMarketStatus(CKELOVazuMarketStatusField*) {}
    virtual void OnRtnImcParams(CKELOVazuImcParamsField*) {}

    /// Like the callbacks without SP in their names.
    virtual void OnRtnSPMarketData(CKELOVazuMarketDataField*) {}
    virtual void OnRtnSPSimplifyMarketData(CKELOVazuSimplifyMarketDataField*) {}
    virtual void OnRtnSPSecurityStatus(CKELOVazuSecurityStatusField*) {}
    virtual void OnRtnSPMarketStatus(CKELOVazuMarketStatusField*) {}

    /// The library answers once for each call, without a code and with ErrorID 0, before the data that the call lets
    /// through. That says only that it has taken the call: when a derive server refuses, its answer follows as a
    /// further one, with its ErrorID. When it accepts, nothing follows.
    virtual void OnRspSubRapidMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}
    virtual void OnRspUnSubRapidMarketData(CKELOVazuSpecificSecurityField*, CKELOVazuRspInfoField*) {}

    /// The whole derived snapshot of a security, put together like that of OnRtnMarketData.
    virtual void OnRtnRapidMarketData(CKELOVazuRapidMarketDataField*) {}

    /// The library never deletes your object; keep it until Release has returned.
    virtual ~CKELOVazuXMdSpi() {}
};

/// What you call, from any thread; but nothing of it in a forked child, where even Release can hang.
///
/// Requests copy what they are given and never wait for the network. They return
///    0  taken
///   -1  not logged in, no such request in this mode, a null structure or list, or no memory: nothing was done
///   -2, -3  see SubscribeRapidMarketData
class __attribute__((visibility("default"))) CKELOVazuXMdApi {
public:
    /// Starts and connects nothing yet.
    ///
    /// mode         '2' multicast mode; anything else TCP mode.
    /// derive_mode  '2' RapidMarketData comes from a derive group; anything else from derive servers, in TCP mode only.
    static CKELOVazuXMdApi* CreateVazuXMdApi(const char& mode, const char& derive_mode);

    static const char* GetApiVersion();

    /// Ends the threads and connections and deletes the object, in any state. It waits only for a callback that is
    /// running; none comes afterwards. Never from a callback, and not while other threads still call (Join may wait).
    /// It hangs while its caller holds a lock that a callback needs, such as Python's interpreter lock.
    virtual void Release() = 0;

    /// Starts the threads and connects, or within a second joins. Does nothing a second time, in multicast mode without
    /// a level-1 group, or in TCP mode without any server.
    ///
    /// Mistakes in addresses are silent: one that is misspelt or cannot be reached is tried again and again, and all
    /// that you notice is that OnFrontConnected, or RapidMarketData, does not come. Watch for that with a timer of your
    /// own.
    ///
    /// `cores` is null or a list like "3,5,7". In multicast mode it binds, in this order, the callback thread, the
    /// derive group's thread if there is one, and the level-1 group's thread, and prints a line for each. An entry that
    /// is no number means core 0. TCP mode binds nothing.
    ///
    /// It takes two to four threads and about ten descriptors; where these run short, no callback ever comes. Threads
    /// that are not bound may run where the caller may: pin your own thread to a core afterwards. They block SIGHUP,
    /// SIGINT, SIGQUIT, SIGTERM and SIGCHLD, which go to your program's other threads: in a callback raise(SIGTERM)
    /// does nothing, and a thread or program that you start there inherits the block, but a child from fork() does not.
    /// Any other signal may strike these threads: block it before Init if you wait for it, let its handler preserve
    /// errno, and ignore SIGPIPE if your program is to outlive whoever reads its output, as the library prints too.
    virtual void Init(const char* cores) = 0;

    /// Waits until another thread has called Release, and returns 0; while Init has started nothing, at once.
    virtual int Join() = 0;

    /// Before Init, for TCP mode: addresses written tcp://host:port with a dotted IPv4 host, separated by commas; at
    /// most 1023 characters a call. The first is chosen at random; when one cannot be reached the next is tried.
    /// One that accepts the connection keeps its turn, even if it then stays silent or closes it.
    virtual void RegisterFront(char* addresses) = 0;

    /// Before Init, in place of fronts or beside them: name servers, which are asked for a front with this identity.
    /// One that accepts the connection is waited for without a limit. The first answer is the only one, even if empty.
    virtual void RegisterNameServer(char* addresses) = 0;
    virtual void RegisterNezoUserInfo(CKELOVazuNezoUserInfoField* identity) = 0;

    /// Before Init, for multicast mode: the level-1 group. A null argument leaves what an earlier call has given.
    ///
    /// address       Written udp://group:port.
    /// interface_ip  The dotted address of the local interface on which the group arrives. Without one that the host
    ///               has, the library tries its interfaces in turn, some seven seconds each, and goes on to the next
    ///               after every silence. It knows only the interfaces that were there at Init.
    /// source_ip     Unless empty: only datagrams from this address, sent from the group's own port, are heard.
    ///
    /// When no OnFrontConnected comes, no datagram arrives: check the interface, the source and its port, the firewall
    /// and the reverse-path filter (net.ipv4.conf.*.rp_filter). When it comes but no data does, check the exchange id
    /// and the codes that you subscribed to.
    ///
    /// Nothing repairs or reports a lost datagram; the system counts those that found no room in the last column of
    /// /proc/net/udp. Against bursts the library asks for a receive buffer of 10 MiB, but the system silently grants no
    /// more than net.core.rmem_max, often 208 KiB: raise that to 10485760. With so little, a long backlog behind a slow
    /// callback can also cost datagrams while the system is slow to supply memory.
    virtual void RegisterMulticast(char* address, char* interface_ip, char* source_ip) = 0;

    /// Before Init, for TCP mode: written like fronts, but tried from the first. The library is connected to one from
    /// the login until OnFrontDisconnected. When only that connection is lost, it connects and subscribes again by
    /// itself, and you are not told.
    virtual void RegisterDeriveServer(char* addresses) = 0;

    /// Before Init, for derive mode '2': the derive group, as in RegisterMulticast. You are not told of its silence.
    virtual void RegisterDeriveMulticast(char* address, char* interface_ip, char* source_ip) = 0;

    /// Null silences the callbacks; what comes meanwhile counts as heard. Another object takes over from the next
    /// callback on. One may still be running in the first: keep that until Release has returned.
    virtual void RegisterSpi(CKELOVazuXMdSpi* spi) = 0;

    /// These three need no login. In TCP mode, before the first connection and after OnFrontDisconnected, they are kept
    /// for the next one; but they return -1 until Init has a front, which a name server may have yet to tell.
    virtual int ReqGetConnectionInfo(int request_id) = 0;

    /// Call it from OnFrontConnected, every time. The library sets InterfaceProductInfo, and fills in InnerIPAddress,
    /// MacAddress, AuthMode and Lang where you leave them empty; the two addresses may stay so while the connection is
    /// down. The password travels unprotected.
    /// This and ReqGetConnectionInfo may print lines like "eth0: Success" or "lo: Invalid argument" on standard error.
    /// Whatever they say, they mean no harm.
    /// In multicast mode nothing is checked or sent; login and logout return -1 while the group is silent.
    virtual int ReqUserLogin(CKELOVazuReqUserLoginField* request, int request_id) = 0;

    /// The library goes on taking requests after it. In multicast mode it ends all subscriptions but RapidMarketData.
    virtual int ReqUserLogout(CKELOVazuUserLogoutField* request, int request_id) = 0;

    /// From here on, all need the login. A code counts with its first 30 characters, a null one as empty.
    ///
    /// A front is sent codes and exchange id as they are, and decides what an empty one means. In multicast mode an
    /// empty code or "00000000" is the whole exchange, and exchange id '\0' is the whole of exchanges '1', '2' and '4',
    /// whatever the codes. Whole exchanges and single codes are kept apart: unsubscribing the one leaves the other.
    virtual int SubscribeMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribePHMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribePHMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeSpecialMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeSpecialMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeSimplifyMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeSimplifyMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeIOPV(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeIOPV(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeSecurityStatus(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeSecurityStatus(char** codes, int count, char exchange_id) = 0;

    /// In multicast mode market id '\0' is the markets '1', '2', '8' and 'a'.
    virtual int SubscribeMarketStatus(char market_id) = 0;
    virtual int UnSubscribeMarketStatus(char market_id) = 0;
    virtual int SubscribeImcParams(char market_id) = 0;
    virtual int UnSubscribeImcParams(char market_id) = 0;

    /// Asks the front for its present snapshots, once. The rows are not added to what OnRtnMarketData knows.
    virtual int ReqInquiryMarketDataMirror(CKELOVazuInquiryMarketDataField* inquiry, int request_id) = 0;
    virtual int ReqInquiryPHMarketDataMirror(CKELOVazuInquiryMarketDataField* inquiry, int request_id) = 0;
    virtual int ReqInquirySpecialMarketDataMirror(CKELOVazuInquirySpecialMarketDataField* inquiry, int request_id) = 0;

    /// The SP kinds, in the same way.
    virtual int SubscribeSPMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeSPMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeSPSimplifyMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeSPSimplifyMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeSPSecurityStatus(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeSPSecurityStatus(char** codes, int count, char exchange_id) = 0;
    virtual int SubscribeSPMarketStatus(char market_id) = 0;
    virtual int UnSubscribeSPMarketStatus(char market_id) = 0;
    virtual int ReqInquirySPMarketDataMirror(CKELOVazuInquiryMarketDataField* inquiry, int request_id) = 0;

    /// From derive servers: the codes are sent now or as soon as one is connected. -2 when none is registered, and in
    /// multicast mode; -3 at a null code, and then the codes before it count and the answer comes.
    /// From a derive group: filtered as in multicast mode, but exchange id '\0' is '1' and '2'. -3 when none is
    /// registered.
    virtual int SubscribeRapidMarketData(char** codes, int count, char exchange_id) = 0;
    virtual int UnSubscribeRapidMarketData(char** codes, int count, char exchange_id) = 0;

protected:
    /// Use Release.
    ~CKELOVazuXMdApi() = default;
};

}  // namespace KELOLEV1API
