#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include <sys/types.h>

#include "base/json.h"
#include "http/client.h"
#include "support/folder.h"

/// What tests of the running program share: each starts real programs on a folder of its own.
namespace support {

/// A program of this build, killed at the end.
class Process {
public:
    /// `name` without a folder, or another program by its whole path; `environment` holds additions such as
    /// "NAME=value".
    Process(const std::string& name, std::vector<std::string> arguments,
        std::vector<std::string> environment = {});
    ~Process();
    Process(const Process&) = delete;

    pid_t id() const { return id_; }
    /// One line of its standard output. Throws when there is none.
    std::string read_line();
    bool has_ended();
    /// Waits for its end. Returns the exit status, or minus the signal that ended it.
    int wait();
    /// What it wrote to standard error, whole after its end.
    std::string errors() const;

private:
    TemporaryFolder folder_;
    pid_t id_ = -1;
    int output_ = -1;
    int status_ = 0;
};

/// The program without a window, ready for requests. Its keys are protected with a key file of their own,
/// which lies beside the profile.
class Server {
public:
    /// On a profile of its own, or on an existing one.
    explicit Server(std::vector<std::string> arguments = {}, std::vector<std::string> environment = {});
    explicit Server(const std::filesystem::path& profile, std::vector<std::string> arguments = {},
        std::vector<std::string> environment = {});

    const std::filesystem::path& profile() const { return profile_; }
    std::filesystem::path data_root() const { return profile_ / "data"; }
    const std::string& origin() const { return origin_; }
    Process& process() { return *process_; }

    /// Sends a call with the session token; its `url` is a path of the program.
    http::Answer send(http::Call call) const;
    http::Answer get(const std::string& path) const { return send({.url = path}); }
    /// With a JSON body.
    http::Answer send(const std::string& method, const std::string& path, const Json& body) const;

    static const std::string token;

private:
    std::unique_ptr<TemporaryFolder> folder_;
    std::filesystem::path profile_;
    std::unique_ptr<Process> process_;
    std::string origin_;
};

/// The stand-in for the outside services. What it can be told stands in ai_services/script.h.
class AiServices {
public:
    AiServices();

    const std::string& origin() const { return origin_; }
    /// The same services over HTTPS. A program trusts them when it is started with secure_environment().
    const std::string& secure_origin() const { return secure_origin_; }
    /// Google's own address, where others than its own keys are refused.
    std::string google_origin() const;
    /// A relay with the models of many makers, over HTTPS: ai_services/new_api/relay.h.
    std::string relay_origin() const;
    std::vector<std::string> secure_environment() const;
    /// Queues an answer for the next request that fits.
    void answer(const Json& answer);
    /// What has arrived, in order.
    Json requests();
    /// The same without questions, and of each picture only {"picture": [width, height]}.
    Json orders();
    Json last_order();
    /// What the makers behind the relay have taken, as orders() tells it. Whatever they refuse is free.
    Json paid();
    /// Forgets them, and the answers that are queued.
    void forget();

private:
    TemporaryFolder folder_;
    Process process_;
    std::string origin_;
    std::string secure_origin_;
};

}
