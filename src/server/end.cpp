#include "server/end.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <iostream>

#include <fcntl.h>
#include <semaphore.h>
#include <sys/socket.h>
#include <unistd.h>

#include "http/orders.h"
#include "store/unwritten.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

sem_t end_wanted;

void on_signal(int signal, siginfo_t* info, void*)
{
    // The window and the session bus send one when the desktop goes; the system's own follows seconds later.
    if (info->si_pid == ::getpid()) {
        ::sem_post(&end_wanted);
        return;
    }
    // A closing terminal and a logout send several at a time.
    static std::atomic<Clock::rep> first{0};
    const Clock::rep now = Clock::now().time_since_epoch().count();
    Clock::rep earlier = 0;
    if (first.compare_exchange_strong(earlier, now))
        ::sem_post(&end_wanted);
    else if (Clock::duration(now - earlier) > 500ms)
        ::_exit(128 + signal);
}

void finish_paid_work(AppState& state)
{
    const bool is_waiting = http::stop_orders() > 0;
    if (is_waiting) std::cerr << "正在等待已付费的结果，最多 20 秒；再次中断则立即退出。\n";
    // An answer that has just arrived is still being saved.
    const auto end = Clock::now() + (is_waiting ? 20s : 1s);
    while (state.active_requests > 0 && Clock::now() < end) std::this_thread::sleep_for(20ms);
    write_unwritten(state);
}

int socket_option(int number, int name)
{
    int value = 0;
    socklen_t size = sizeof value;
    ::getsockopt(number, SOL_SOCKET, name, &value, &size);
    return value;
}

}

void end_on_signals(AppState& state, std::function<void()> on_begin)
{
    ::sem_init(&end_wanted, 0, 0);
    std::thread([&state, on_begin = std::move(on_begin)] {
        while (::sem_wait(&end_wanted) != 0) { }
        on_begin();
        finish_paid_work(state);
        close_connections();
        std::_Exit(0); // requests may still run; all data survives a kill
    }).detach();
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction action{};
        ::sigaction(signal, nullptr, &action);
        if (action.sa_handler == SIG_IGN) continue; // as nohup wants it
        action = {};
        action.sa_sigaction = on_signal;
        action.sa_flags = SA_RESTART | SA_SIGINFO;
        ::sigaction(signal, &action, nullptr);
    }
}

void close_connections()
{
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", ignored)) {
        const int number = std::stoi(entry.path().filename());
        // Those without the flag came from the program that has started this one, which may use them as well.
        if (::fcntl(number, F_GETFD) != FD_CLOEXEC) continue;
        if (socket_option(number, SO_DOMAIN) == AF_UNIX || socket_option(number, SO_ACCEPTCONN))
            ::shutdown(number, SHUT_RDWR);
    }
}
