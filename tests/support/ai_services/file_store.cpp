/*
 * Keeps finished results as files in the data folder and hands them out slowly through a small
 * HTTP server of its own. A task is not recorded anywhere: its id carries the time at which it
 * ends and the name of its file, so asking for it is only a matter of reading the id and the
 * clock. serve_files has to run before results are stored or tasks are asked for, because it sets
 * the origin from which their addresses are built. All waiting is measured in steps of the shared
 * Pace.
 */
#include "file_store.h"

#include <fstream>
#include <thread>

#include <Poco/Net/HTTPRequestHandler.h>
#include <Poco/Net/HTTPRequestHandlerFactory.h>
#include <Poco/Net/HTTPServer.h>
#include <Poco/Net/HTTPServerRequest.h>
#include <Poco/Net/HTTPServerResponse.h>
#include <Poco/Net/NetException.h>

#include "base/ids.h"
#include "base/number.h"
#include "store/files.h"

namespace {

namespace net = Poco::Net;
using namespace std::chrono;

// Shared through the state. The origin has no slash at the end; whoever builds an address adds it.
struct FileServer {
    std::unique_ptr<net::HTTPServer> server;
    std::string origin;
};

class SlowFile : public net::HTTPRequestHandler {
public:
    explicit SlowFile(AppState& state)
        : state_(state)
    {
    }

    void handleRequest(net::HTTPServerRequest& request, net::HTTPServerResponse& response) override
    {
        const auto refuse = [&](net::HTTPResponse::HTTPStatus status) {
            response.setStatus(status);
            response.setContentLength(0);
            response.send();
        };
        // The address itself opens the file. A key is none of this storage's business.
        if (request.has("Authorization")) return refuse(net::HTTPResponse::HTTP_BAD_REQUEST);
        // The whole file is read before anything is sent, so a missing one can still be answered
        // with 404.
        std::string bytes;
        try {
            bytes = read_result(state_, request.getURI());
        } catch (const std::exception&) {
            return refuse(net::HTTPResponse::HTTP_NOT_FOUND);
        }
        response.setContentLength64(static_cast<std::int64_t>(bytes.size()));
        std::ostream& out = response.send();
        constexpr std::size_t pieces = 20;
        // The 1 keeps the step above zero for files under 20 bytes, where the loop would otherwise
        // not advance. 1000 bytes go in steps of 51, which makes 20 pieces, the last of 31.
        const std::size_t size = bytes.size() / pieces + 1;
        for (std::size_t at = 0; at < bytes.size(); at += size) {
            take_time(state_, 1.0 / pieces);
            out.write(bytes.data() + at, std::streamsize(std::min(size, bytes.size() - at))).flush();
        }
    }

private:
    AppState& state_;
};

class SlowFiles : public net::HTTPRequestHandlerFactory {
public:
    explicit SlowFiles(AppState& state)
        : state_(state)
    {
    }
    // The server takes ownership of the handler and deletes it after the request.
    net::HTTPRequestHandler* createRequestHandler(const net::HTTPServerRequest&) override
    {
        return new SlowFile(state_);
    }

private:
    AppState& state_;
};

// Wall-clock time, because the ends written into task ids must still make sense after a restart.
milliseconds now()
{
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch());
}

}

void take_time(AppState& state, double steps)
{
    std::this_thread::sleep_for(state.shared<Pace>().value * steps);
}

int serve_files(AppState& state, int wanted_port)
{
    net::ServerSocket socket;
    const auto listen = [&](int port) {
        // A second try starts with a new socket, not with the one whose bind failed.
        socket = net::ServerSocket();
        socket.bind(net::SocketAddress("127.0.0.1", std::uint16_t(port)), true, false);
        socket.listen();
    };
    try {
        listen(wanted_port);
    } catch (const Poco::Exception&) {
        // Port 0 lets the system choose a free one, which is why the port is read back from the
        // socket below.
        listen(0);
    }
    auto& files = state.shared<FileServer>();
    files.server = std::make_unique<net::HTTPServer>(new SlowFiles(state), socket, new net::HTTPServerParams);
    files.server->start();
    files.origin = "http://storage.localhost:" + std::to_string(socket.address().port());
    return socket.address().port();
}

std::string store_result(AppState& state, std::string_view extension, std::string_view bytes)
{
    const std::string name = new_uuid() + (extension.empty() ? "" : ".") + std::string(extension);
    write_file_atomically(state.data_root / "results" / name, bytes);
    return state.shared<FileServer>().origin + "/" + name;
}

std::string read_result(const AppState& state, const std::string& url)
{
    const std::string address = url.substr(0, url.find('?'));
    return read_file(state.data_root / "results" / address.substr(address.rfind('/') + 1));
}

// With the clock at 1000, a Pace of 500 and 2 steps, x.png gives the id 2000-x.png.
std::string start_task(AppState& state, const std::string& result_url, double steps)
{
    const auto end = now() + duration_cast<milliseconds>(state.shared<Pace>().value * steps);
    return std::to_string(end.count()) + "-" + result_url.substr(result_url.rfind('/') + 1);
}

std::string find_task_result(AppState& state, const std::string& task_id)
{
    // The first dash ends the time; those inside the file's name come later and stay part of it.
    const std::size_t dash = task_id.find('-');
    const auto end = parse_u64(task_id.substr(0, dash));
    if (!end || dash == std::string::npos || now().count() < std::int64_t(*end)) return "";
    // Built with the present origin, so an id from before a restart works even if the port has
    // changed.
    return state.shared<FileServer>().origin + "/" + task_id.substr(dash + 1);
}

std::string own_origin(const AppState& state, const http::Request& request)
{
    const std::string host(request.headers().get("host").value_or(""));
    const Json ports = read_json_guarded(state.data_root / "ports.json");
    // The colon belongs to the comparison: without it a port 443 would also match a host ending in
    // 8443.
    const bool is_secure = host.ends_with(":" + json_value_to_string(ports.at("https")));
    return (is_secure ? "https://" : "http://") + host;
}
