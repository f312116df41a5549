#include "support/server.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <stdexcept>
#include <thread>

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "support/places.h"

namespace support {

namespace fs = std::filesystem;

namespace {

std::vector<char*> pointers(std::vector<std::string>& texts)
{
    std::vector<char*> result;
    for (std::string& text : texts) result.push_back(text.data());
    result.push_back(nullptr);
    return result;
}

/// Adds what this process has under other names. Of two values of one name a shell would take the last.
void inherit_others(std::vector<std::string>& environment)
{
    const std::size_t given = environment.size();
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view inherited = *variable;
        const std::string_view name = inherited.substr(0, inherited.find('=') + 1);
        const auto end = environment.begin() + given;
        const bool is_given = std::any_of(
            environment.begin(), end, [&](const std::string& own) { return own.starts_with(name); });
        if (!is_given) environment.emplace_back(inherited);
    }
}

}

Process::Process(
    const std::string& name, std::vector<std::string> arguments, std::vector<std::string> environment)
{
    const std::string program = fs::path(support::program_dir()) / name;
    arguments.insert(arguments.begin(), program);
    inherit_others(environment);
    const auto argument_list = pointers(arguments);
    const auto environment_list = pointers(environment);
    const int errors = ::open((folder_ / "errors").c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    int pipe[2];
    if (errors < 0 || ::pipe2(pipe, O_CLOEXEC) != 0) throw std::runtime_error("cannot start " + name);

    id_ = ::fork();
    if (id_ == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        // Tests that a script has put into the background ignore them, and would hand that on.
        for (const int signal : {SIGINT, SIGHUP}) ::signal(signal, SIG_DFL);
        ::dup2(pipe[1], STDOUT_FILENO);
        ::dup2(errors, STDERR_FILENO);
        ::execve(program.c_str(), argument_list.data(), environment_list.data());
        ::_exit(127);
    }
    ::close(pipe[1]);
    ::close(errors);
    output_ = pipe[0];
}

Process::~Process()
{
    if (!has_ended()) {
        ::kill(id_, SIGKILL);
        wait();
    }
    ::close(output_);
}

std::string Process::read_line()
{
    std::string line;
    for (char c; ::read(output_, &c, 1) == 1;) {
        if (c == '\n') return line;
        line += c;
    }
    throw std::runtime_error("no output: " + errors());
}

bool Process::has_ended()
{
    if (id_ > 0 && ::waitpid(id_, &status_, WNOHANG) == id_) id_ = -1;
    return id_ < 0;
}

int Process::wait()
{
    if (id_ > 0) ::waitpid(id_, &status_, 0);
    id_ = -1;
    return WIFEXITED(status_) ? WEXITSTATUS(status_) : -WTERMSIG(status_);
}

std::string Process::errors() const
{
    return file_text(folder_ / "errors");
}

const std::string Server::token = "a-session-token-for-tests-of-48-characters-at-all";

Server::Server(std::vector<std::string> arguments, std::vector<std::string> environment)
    : Server(fs::path(), std::move(arguments), std::move(environment))
{
}

Server::Server(
    const fs::path& profile, std::vector<std::string> arguments, std::vector<std::string> environment)
    : folder_(std::make_unique<TemporaryFolder>())
    , profile_(profile.empty() ? *folder_ / "profile" : profile)
{
    const fs::path ready = *folder_ / "ready.json";
    arguments.insert(arguments.end(),
        {"--headless", "--profile", profile_, "--ready-file", ready, "--session-token", token});
    environment.push_back("XDG_CONFIG_HOME=" + profile_.string() + "-config");
    process_ = std::make_unique<Process>("lumetra", std::move(arguments), std::move(environment));
    while (!fs::exists(ready)) {
        if (process_->has_ended()) throw std::runtime_error("the program ended: " + process_->errors());
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    origin_ = parse_json(file_text(ready)).at("origin");
}

http::Answer Server::send(http::Call call) const
{
    call.url = origin_ + call.url;
    call.headers.add("x-canvas-desktop-token", token);
    return http::send(std::move(call));
}

http::Answer Server::send(const std::string& method, const std::string& path, const Json& body) const
{
    return send({.method = method,
        .url = path,
        .headers = {{"content-type", "application/json"}},
        .body = json_value_to_string(body)});
}

AiServices::AiServices()
    : process_("ai_services", {folder_.path()})
    , origin_("http://127.0.0.1:" + process_.read_line())
    , secure_origin_("https://127.0.0.1:" + process_.read_line())
{
}

std::string AiServices::google_origin() const
{
    return "http://google.localhost" + origin_.substr(origin_.rfind(':'));
}

std::string AiServices::relay_origin() const
{
    return "https://relay.localhost" + secure_origin_.substr(secure_origin_.rfind(':'));
}

std::vector<std::string> AiServices::secure_environment() const
{
    return {"SSL_CERT_FILE=" + (folder_ / "certificate.pem").string(),
        "LUMETRA_PROVIDER_HOSTS=" + (folder_ / "hosts.json").string()};
}

void AiServices::answer(const Json& answer)
{
    http::send({.method = "POST",
        .url = origin_ + "/control/answers",
        .headers = {{"content-type", "application/json"}},
        .body = json_value_to_string(answer)});
}

Json AiServices::requests()
{
    return parse_json(http::send({.url = origin_ + "/control/requests"}).body).at("requests");
}

Json AiServices::orders()
{
    return parse_json(http::send({.url = origin_ + "/control/orders"}).body).at("orders");
}

Json AiServices::last_order()
{
    return parse_json(http::send({.url = origin_ + "/control/orders?last"}).body).at("orders").at(0);
}

Json AiServices::paid()
{
    return parse_json(http::send({.url = origin_ + "/control/paid"}).body).at("paid");
}

void AiServices::forget()
{
    http::send({.method = "DELETE", .url = origin_ + "/control"});
}

}
