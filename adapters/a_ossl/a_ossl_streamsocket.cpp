#include "a_ossl_streamsocket.h"

#include <openssl/core_names.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <iterator>
#include <ostream>
#include <span>

#include "a_ossl_openssl.h"
#include "a_ossl_use.h"
#include "qors_systemtime.h"

namespace Tarnwell::a_ossl {
namespace {

ZRK_LOG_CATEGORY("A_OSSL_STREAMSOCKET");

using qavso::IoWaitType;
using qavso::SocketStatus;
using qormt::LockGuard;

constexpr size_t RECORD_SIZE = 16'384;  // OpenSSL encrypts so much at a time

// A fast peer could keep a non-blocking write busy for ever.
constexpr size_t MAX_BYTES_PER_WRITE = 16 * RECORD_SIZE;

// ---- What OpenSSL reads and writes through: the transport

qavso::StreamSocket* transportOf(BIO* bio) { return static_cast<qavso::StreamSocket*>(BIO_get_data(bio)); }

int finishTransfer(BIO* bio, int result, int retryFlag) {
    BIO_clear_retry_flags(bio);
    if (result >= 0) return result;
    if (result == SocketStatus::WOULD_BLOCK || result == SocketStatus::INTERRUPTED) {
        BIO_set_flags(bio, retryFlag | BIO_FLAGS_SHOULD_RETRY);
    }
    if (result != SocketStatus::END_OF_FILE) return -1;
    BIO_set_flags(bio, BIO_FLAGS_IN_EOF);
    return 0;
}

const BIO_METHOD* transportMethod() {
    static const BIO_METHOD* const method = [] {
        BIO_METHOD* const result = BIO_meth_new(BIO_TYPE_SOURCE_SINK, "transport");
        BIO_meth_set_read(result, [](BIO* bio, char* buffer, int length) {
            return finishTransfer(bio, transportOf(bio)->read(buffer, length), BIO_FLAGS_READ);
        });
        BIO_meth_set_write(result, [](BIO* bio, const char* data, int length) {
            return finishTransfer(bio, transportOf(bio)->write(data, length), BIO_FLAGS_WRITE);
        });
        BIO_meth_set_ctrl(result, [](BIO* bio, int command, long, void*) -> long {
            if (command == BIO_CTRL_EOF) return BIO_test_flags(bio, BIO_FLAGS_IN_EOF) != 0;
            return command == BIO_CTRL_FLUSH;
        });
        return result;
    }();
    return method;
}

// ---- Reports

std::string nameOf(int code) {
    static constexpr const char* names[] = {"SSL_ERROR_NONE",
                                            "SSL_ERROR_SSL",
                                            "SSL_ERROR_WANT_READ",
                                            "SSL_ERROR_WANT_WRITE",
                                            "SSL_ERROR_WANT_X509_LOOKUP",
                                            "SSL_ERROR_SYSCALL",
                                            "SSL_ERROR_ZERO_RETURN",
                                            "SSL_ERROR_CONNECT",
                                            "SSL_ERROR_WANT_ACCEPT"};
    return code >= 0 && code < int{std::size(names)} ? names[code] : "SSL_ERROR=" + std::to_string(code);
}

// What the peer has against this end, such as an expired certificate.
bool isAlert(unsigned long error) {
    const int reason = ERR_GET_REASON(error);
    return ERR_GET_LIB(error) == ERR_LIB_SSL && reason > SSL_AD_REASON_OFFSET && reason <= SSL_AD_REASON_OFFSET + 255;
}

std::string statisticsOf(SSL_CTX* context) {
    static constexpr struct {
        const char* label;
        int counter;
    } statistics[] = {{"SSL stats connects: [attempts = ", SSL_CTRL_SESS_CONNECT},
                      {", renegotiates = ", SSL_CTRL_SESS_CONNECT_RENEGOTIATE},
                      {", successful = ", SSL_CTRL_SESS_CONNECT_GOOD},
                      {"], accepts: [attempts = ", SSL_CTRL_SESS_ACCEPT},
                      {", renegotiates = ", SSL_CTRL_SESS_ACCEPT_RENEGOTIATE},
                      {", successful = ", SSL_CTRL_SESS_ACCEPT_GOOD},
                      {"], cache: [items = ", SSL_CTRL_SESS_NUMBER},
                      {", hits = ", SSL_CTRL_SESS_HIT},
                      {", cb hits = ", SSL_CTRL_SESS_CB_HIT},
                      {", misses = ", SSL_CTRL_SESS_MISSES},
                      {", timeouts = ", SSL_CTRL_SESS_TIMEOUTS},
                      {", overflows = ", SSL_CTRL_SESS_CACHE_FULL},
                      {", size = ", SSL_CTRL_GET_SESS_CACHE_SIZE}};
    std::string text;
    for (const auto& [label, counter] : statistics)
        text += label + std::to_string(SSL_CTX_ctrl(context, counter, 0, nullptr));
    return text + ']';
}

}  // namespace

constinit const qutl::CategoryScope StreamSocket::Reporting::DEFAULT_CATEGORY = zrkLogScope;

void StreamSocket::FreeConnection::operator()(ssl_st* connection) const {
    if (const Use use; use) SSL_free(connection);
}

std::unique_ptr<StreamSocket> StreamSocket::create(const Context& context,
                                                   std::unique_ptr<qavso::StreamSocket> transport, Role role,
                                                   const Reporting& reporting) {
    const Use use;
    if (!use) return nullptr;
    Connection connection(context.isValid() ? SSL_new(context.d_native.get()) : nullptr);
    BIO* const bio = connection ? BIO_new(transportMethod()) : nullptr;
    if (!bio) {
        logErrors();
        return nullptr;
    }
    BIO_set_data(bio, transport.get());
    BIO_set_init(bio, 1);
    SSL_set_bio(connection.get(), bio, bio);
    std::unique_ptr<StreamSocket> socket(
        new StreamSocket(context, std::move(connection), std::move(transport), reporting));
    socket->setRole(role);
    return socket;
}

StreamSocket::StreamSocket(const Context& context, Connection connection,
                           std::unique_ptr<qavso::StreamSocket> transport, const Reporting& reporting)
    : d_transport(std::move(transport)),
      d_context(context),
      d_reporting(reporting),
      d_connection(std::move(connection)) {
    d_transport->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
    d_transport->localAddress(&d_localAddress);
    d_transport->peerAddress(&d_peerAddress);
}

void StreamSocket::setRole(Role role) {
    const LockGuard guard(d_mutex);
    role == Role::CLIENT ? SSL_set_connect_state(d_connection.get()) : SSL_set_accept_state(d_connection.get());
}

StreamSocket::~StreamSocket() {
    if (!d_transport) return;
    d_isBlocking = false;
    StreamSocket::shutdown(qavso::ShutdownDirection::SEND);
}

// Calls OpenSSL once. Returns what the function does when that is positive, otherwise a HandshakeStatus or a
// SocketStatus. Failures of operations with a name are reported.
template <class Function>
int StreamSocket::attempt(const char* operation, Function function) {
    const LockGuard guard(d_mutex);
    const Use use;
    if (!use) return SocketStatus::UNCLASSIFIED;
    SSL* const ssl = d_connection.get();
    if (ERR_peek_error() != 0) ERR_clear_error();  // the application's; looking costs a fraction of clearing
    errno = 0;
    const int result = function(ssl);
    if (result > 0) return result;
    const int systemError = errno;
    const int code = SSL_get_error(ssl, result);
    switch (code) {
        case SSL_ERROR_WANT_READ:
            return NEEDS_READ;
        case SSL_ERROR_WANT_WRITE:
            return NEEDS_WRITE;
        case SSL_ERROR_ZERO_RETURN:
            return SocketStatus::END_OF_FILE;
    }
    d_hasFailed = true;
    const bool isOfSystem = code == SSL_ERROR_SYSCALL;
    const bool isBrokenOff =
        isOfSystem ? systemError == 0 : ERR_GET_REASON(ERR_peek_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING;
    if (operation && !isBrokenOff) reportFailure(operation, result, code, systemError);
    ERR_clear_error();
    return isOfSystem && !isBrokenOff ? qavso::SocketImpUtil::mapErrno(systemError) : SocketStatus::UNCLASSIFIED;
}

// As attempt(), but waits where the socket is blocking.
template <class Function>
int StreamSocket::run(const char* operation, Function function) {
    while (true) {
        const int result = attempt(operation, function);
        if (result != NEEDS_READ && result != NEEDS_WRITE) return result;
        if (!d_isBlocking) return SocketStatus::WOULD_BLOCK;
        const int rc = d_transport->waitForIO(result == NEEDS_READ ? IoWaitType::READ : IoWaitType::WRITE);
        if (rc < 0 && rc != SocketStatus::INTERRUPTED) return rc;
    }
}

std::string StreamSocket::describeFailure(const char* operation, int result, int code, int systemError) {
    SSL* const ssl = d_connection.get();
    std::string description;
    qutl::appendPrinted(&description, [&](std::ostream& text) {
        text << nameOf(code) << " (" << operation << ") return=" << result << ", errno=" << systemError << ": "
             << errnoText(systemError) << ", mode=" << (SSL_is_server(ssl) ? "accept" : "connect");
        if (!SSL_is_init_finished(ssl)) {
            text << ", SSL handshake state=" << SSL_state_string(ssl) << ", SSL read state=" << SSL_rstate_string(ssl);
        }
        qavso::IPv4Address address;
        const bool hasLocal = d_transport->localAddress(&address) == 0;
        text << (hasLocal ? ", localAddress=" : ", had localAddress=") << (hasLocal ? address : d_localAddress);
        const bool hasPeer = d_transport->peerAddress(&address) == 0;
        text << (hasPeer ? ", peer=" : ", had peer=") << (hasPeer ? address : d_peerAddress);
    });
    return description;
}

void StreamSocket::reportFailure(const char* operation, int result, int code, int systemError) {
    const int severity =
        isAlert(ERR_peek_error()) ? std::min<int>(d_reporting.severity, qutl::Severity::WARN) : d_reporting.severity;
    const bool hasStatistics = code != SSL_ERROR_SYSCALL && operation == std::string_view("handshake");
    const std::string parts[] = {describeFailure(operation, result, code, systemError), takeErrors(),
                                 hasStatistics ? statisticsOf(d_context.d_native.get()) : ""};
    std::string line;
    for (const std::string& part : parts) {
        if (part.empty()) continue;
        if (d_reporting.traceStream) *d_reporting.traceStream << part << std::endl;
        line += line.empty() ? part : ", " + part;
    }
    if (d_reporting.category) ZRK_LOG_AT(*d_reporting.category, severity) << line;
}

int StreamSocket::handshake(const qors::TimeInterval& timeOut) {
    const qors::TimeInterval deadline = qors::SystemTime::nowRealtimeClock() + timeOut;
    while (true) {
        const int result = attempt("handshake", SSL_do_handshake);
        if (result > 0) return 0;
        if (result != NEEDS_READ && result != NEEDS_WRITE) return result;
        if (timeOut <= qors::TimeInterval()) return result;
        const int rc = d_transport->waitForIO(result == NEEDS_READ ? IoWaitType::READ : IoWaitType::WRITE, deadline);
        if (rc < 0) return rc;
    }
}

bool StreamSocket::isHandshakeComplete() const {
    const LockGuard guard(d_mutex);
    return SSL_is_init_finished(d_connection.get());
}

std::string StreamSocket::cipherDescription() const {
    const Use use;
    if (!use) return {};
    const LockGuard guard(d_mutex);
    const SSL_CIPHER* const cipher = SSL_get_current_cipher(d_connection.get());
    char buffer[256];
    if (!cipher || !SSL_CIPHER_description(cipher, buffer, sizeof buffer)) return {};
    std::string text = buffer;
    if (text.ends_with('\n')) text.pop_back();
    return text;
}

std::unique_ptr<qavso::StreamSocket> StreamSocket::releaseTransport() { return std::move(d_transport); }

// ---- The peer's certificate

std::string StreamSocket::getPeerCertificate() const {
    const Use use;
    if (!use) return {};
    ZRK_LOG_CATEGORY("a_ossl_StreamSocket::getPeerCertificate");
    const LockGuard guard(d_mutex);
    X509* const certificate = SSL_get0_peer_certificate(d_connection.get());
    const std::string pemText = certificate ? pemOf(certificate) : "";
    if (pemText.empty()) {
        ZRK_LOG(INFO) << (certificate ? "Cannot write peer certificate to memory" : "Cannot obtain peer certificate");
    }
    return pemText;
}

StreamSocket::PublicKey StreamSocket::getPeerCertificatePublicKey() const {
    const Use use;
    if (!use) return {};
    ZRK_LOG_CATEGORY("a_ossl_StreamSocket::getPeerCertificatePublicKey");
    const LockGuard guard(d_mutex);
    const X509* const certificate = SSL_get0_peer_certificate(d_connection.get());
    if (!certificate) ZRK_LOG(INFO) << "Cannot obtain peer certificate";
    const EVP_PKEY* const key = certificate ? X509_get0_pubkey(certificate) : nullptr;
    const bool isRsa = key && EVP_PKEY_is_a(key, "RSA"), isDsa = key && EVP_PKEY_is_a(key, "DSA");
    BIGNUM* number = nullptr;
    if (isRsa || isDsa) EVP_PKEY_get_bn_param(key, isRsa ? OSSL_PKEY_PARAM_RSA_N : OSSL_PKEY_PARAM_PUB_KEY, &number);
    ERR_clear_error();
    if (!number) return {};
    const std::unique_ptr<BIGNUM, Deleter<BN_free>> owner(number);
    std::string bytes(BN_num_bytes(number), '\0');
    BN_bn2bin(number, reinterpret_cast<unsigned char*>(bytes.data()));
    return {isRsa ? PublicKey::RSA : PublicKey::DSA, bytes};
}

int StreamSocket::printPeerCertificate(std::ostream& stream) const {
    const Use use;
    if (!use) return -2;
    LockGuard guard(d_mutex);
    X509* const certificate = SSL_get0_peer_certificate(d_connection.get());
    if (!certificate) return -2;
    const std::string text = describe(certificate);
    guard.unlock();
    stream << text;
    return text.empty() ? -3 : 0;
}

std::string StreamSocket::getPeerCertificateSerialNumber() const {
    const LockGuard guard(d_mutex);
    X509* const certificate = SSL_get0_peer_certificate(d_connection.get());
    if (!certificate) return {};
    const ASN1_INTEGER* const number = X509_get0_serialNumber(certificate);
    return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(number)), size_t(ASN1_STRING_length(number))};
}

int StreamSocket::checkPeerHostName(const std::string& name) const {
    const Use use;
    if (!use) return -2;
    const LockGuard guard(d_mutex);
    X509* const certificate = SSL_get0_peer_certificate(d_connection.get());
    if (!certificate) return -2;
    if (name.empty() || name.front() == '.') return -1;  // to OpenSSL, a dot in front means all names below
    const int result = X509_check_host(certificate, name.data(), name.size(), X509_CHECK_FLAG_NO_WILDCARDS, nullptr);
    return result == 1 ? 0 : -1;
}

// ---- As every stream socket

int StreamSocket::accept(std::unique_ptr<qavso::StreamSocket>* socket, qavso::IPv4Address* peerAddress) {
    if (d_isBlocking) (void)d_transport->waitForIO(IoWaitType::READ);
    std::unique_ptr<qavso::StreamSocket> transport;
    const int rc = d_transport->accept(&transport, peerAddress);
    if (rc != 0) return rc;
    *socket = create(d_context, std::move(transport), Role::SERVER, d_reporting);
    return *socket ? (*socket)->setBlockingMode(qavso::BlockingMode::BLOCKING) : SocketStatus::UNCLASSIFIED;
}

int StreamSocket::connect(const qavso::IPv4Address& address) {
    if (d_isBlocking) d_transport->setBlockingMode(qavso::BlockingMode::BLOCKING);
    const int rc = d_transport->connect(address);
    if (d_isBlocking) d_transport->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
    d_transport->localAddress(&d_localAddress);
    d_peerAddress = address;
    return rc;
}

int StreamSocket::read(void* buffer, size_t length) {
    const qavso::MutableBuffer whole{buffer, length};
    return readv(&whole, 1);
}

// Goes on as long as there are decrypted bytes, so that it never waits for the second buffer.
int StreamSocket::readv(const qavso::MutableBuffer* buffers, int count) {
    const std::span all(buffers, std::max(count, 0));
    if (std::all_of(all.begin(), all.end(), [](const auto& buffer) { return buffer.length == 0; })) return 0;
    return run("read", [=](SSL* ssl) {
        int total = 0;
        for (const qavso::MutableBuffer& buffer : all) {
            if (buffer.length == 0) continue;
            const int length = SSL_read(ssl, buffer.data, static_cast<int>(std::min(buffer.length, RECORD_SIZE)));
            if (length <= 0) return total > 0 ? total : length;
            total += length;
            if (static_cast<size_t>(length) < buffer.length || SSL_pending(ssl) == 0) break;
        }
        return total;
    });
}

int StreamSocket::write(const void* data, size_t length) {
    const qavso::ConstBuffer buffer(data, length);
    return writev(&buffer, 1);
}

int StreamSocket::writev(const qavso::ConstBuffer* buffers, int count) {
    using qavso::IoVecUtil;
    // OpenSSL would find fault with other data than those that it couldn't send, and then read no more either.
    if (d_hasFailed) return SocketStatus::CONNECTION_DEAD;
    const size_t length =
        std::min(IoVecUtil::length(buffers, count), d_isBlocking ? INT_MAX - RECORD_SIZE : MAX_BYTES_PER_WRITE);
    size_t numWritten = 0;
    while (numWritten < length) {
        int index = 0;
        size_t offset = 0;
        IoVecUtil::pivot(&index, &offset, buffers, count, numWritten);
        const char* data = static_cast<const char*>(buffers[index].data) + offset;
        size_t size = std::min(buffers[index].length - offset, RECORD_SIZE);
        char record[RECORD_SIZE];
        if (size < RECORD_SIZE && index + 1 < count) {  // small pieces share a record
            std::copy_n(data, size, record);
            data = record;
            size += IoVecUtil::gather(record + size, RECORD_SIZE - size, buffers + index + 1, count - index - 1);
        }
        const int result = run("write", [=, this](SSL* ssl) {
            const int length = SSL_write(ssl, data, static_cast<int>(size));
            d_writesAfterReading = length <= 0 && SSL_want_read(ssl);
            return length;
        });
        if (result < 0 && numWritten > 0) break;  // it comes again next time
        if (result < 0) return result == SocketStatus::END_OF_FILE ? SocketStatus::CONNECTION_DEAD : result;
        numWritten += result;
    }
    return static_cast<int>(numWritten);
}

int StreamSocket::setBlockingMode(int mode) {
    d_isBlocking = mode == qavso::BlockingMode::BLOCKING;
    return 0;
}

int StreamSocket::blockingMode(int* mode) const {
    *mode = d_isBlocking ? qavso::BlockingMode::BLOCKING : qavso::BlockingMode::NON_BLOCKING;
    return 0;
}

// The end of what we send is told to the peer; its own end isn't waited for.
int StreamSocket::shutdown(int direction) {
    if (direction != qavso::ShutdownDirection::RECEIVE) {
        (void)run(nullptr, [this](SSL* ssl) {
            if (d_hasFailed || !SSL_is_init_finished(ssl)) return 1;
            const int result = SSL_shutdown(ssl);
            return result == 0 ? 1 : result;
        });
    }
    return d_transport->shutdown(direction);
}

int StreamSocket::waitForTransport(int type, const Deadline& deadline) {
    return deadline ? d_transport->waitForIO(type, *deadline) : d_transport->waitForIO(type);
}

int StreamSocket::wait(int type, const Deadline& deadline) {
    if (type == IoWaitType::WRITE) return waitForTransport(type, deadline);
    while (true) {
        char byte;
        const int result = attempt("waitForIOImpl_peek", [&](SSL* ssl) { return SSL_peek(ssl, &byte, 1); });
        if (result > 0) {
            const bool isWritable =
                type == IoWaitType::READ_WRITE && d_transport->waitForIO(IoWaitType::WRITE, qors::TimeInterval()) >= 0;
            return isWritable ? IoWaitType::READ_WRITE : IoWaitType::READ;
        }
        if (result != NEEDS_READ && result != NEEDS_WRITE) return result;
        const int needed = result == NEEDS_READ ? IoWaitType::READ : IoWaitType::WRITE;
        const int ready = waitForTransport(type == IoWaitType::READ_WRITE ? type : needed, deadline);
        if (ready < 0 || (type == IoWaitType::READ_WRITE && ready == IoWaitType::WRITE)) return ready;
    }
}

}  // namespace Tarnwell::a_ossl
