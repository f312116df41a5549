/*
 * Runs slow handlers through answer_in_time and follows the work after the first answer has gone
 * out. A client that prefers "respond-async" gets a 202 with a location, and ask fetches the real
 * answer from there. The work then goes on in the background and uses the state, the request and
 * variables of the test, so each test waits for active_requests to reach 0 before these go out of
 * scope.
 */
#include "server/later.h"

#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "support/request.h"

namespace {

using namespace std::chrono_literals;

const http::Headers patient{{"Prefer", "wait=1, respond-async"}};

http::Response ask(AppState& state, const http::Response& first)
{
    const std::string address(first.headers.get("location").value());
    // No router runs here, so the id, the last part of the address, is handed over as the route
    // parameter.
    const std::string id = address.substr(address.rfind('/') + 1);
    return get_later_answer(state, support::make_request("GET", address, {}, {}, {{"id", id}}));
}

TEST(LaterAnswers, ComeAtTheirOwnAddress)
{
    AppState state;
    std::promise<void> may_end;
    // Reads 4 bytes before the first answer goes out and the rest after it. "the " and "whole
    // body" must still join, so the body has to outlast the first answer.
    const AnswerRequest slow = [&](http::Request& request) {
        request.set_route({}, 100);
        char first[4];
        request.source()->read(first, 4);
        may_end.get_future().wait();
        EXPECT_FALSE(request.client_gone());
        return http::text(202, std::string(first, 4) + request.body());
    };
    auto request = support::make_request("POST", "/", patient, "the whole body");
    const http::Response first = answer_in_time(state, request, slow, 20ms);
    // The work itself answers with 202 as well, so the status cannot tell the two apart. Only the
    // first kind carries "preference-applied".
    EXPECT_EQ(first.status, 202);
    EXPECT_EQ(first.headers.get("preference-applied"), "respond-async");
    EXPECT_EQ(state.active_requests, 1u);
    EXPECT_EQ(ask(state, first).headers.get("preference-applied"), "respond-async");

    may_end.set_value();
    while (state.active_requests > 0) std::this_thread::sleep_for(1ms);
    for (int i = 0; i < 2; ++i) { // an answer that got lost is asked for again
        const http::Response last = ask(state, first);
        EXPECT_EQ(last.status, 202);
        EXPECT_FALSE(last.headers.get("preference-applied"));
        EXPECT_EQ(std::get<std::string>(last.body), "the whole body");
    }
}

TEST(LaterAnswers, ComeAlsoWhenTheWorkHasFailed)
{
    AppState state;
    const AnswerRequest failing = [](http::Request&) -> http::Response {
        std::this_thread::sleep_for(50ms);
        throw std::runtime_error("no answer");
    };
    auto request = support::make_request("POST", "/", patient);
    const http::Response first = answer_in_time(state, request, failing, 1ms);
    while (state.active_requests > 0) std::this_thread::sleep_for(1ms);
    // The exception came after the first answer, so nobody was left to catch it. It is kept as a
    // 500 at the address.
    EXPECT_EQ(ask(state, first).status, 500);
}

TEST(LaterAnswers, AreGivenUpWhenNobodyWantsThem)
{
    AppState state;
    const AnswerRequest endless = [](http::Request& request) {
        while (!request.client_gone()) std::this_thread::sleep_for(1ms);
        return http::text(200, "");
    };
    // The client's wait of 0 goes before the limit of 1 h below. Otherwise the call would not
    // return, as the work ends only when the client is gone.
    auto request = support::make_request("POST", "/", {{"Prefer", "wait=0, respond-async"}});
    const http::Response first = answer_in_time(state, request, endless, 1h);
    const std::string address(first.headers.get("location").value());
    const std::string id = address.substr(address.rfind('/') + 1);
    // Makes client_gone true for the work, which lets it end. The address is unknown from then on.
    forget_later_answer(state, support::make_request("DELETE", address, {}, {}, {{"id", id}}));
    while (state.active_requests > 0) std::this_thread::sleep_for(1ms);
    EXPECT_THROW(ask(state, first), ApiError);
}

TEST(LaterAnswers, AreOnlyForThoseWhoAskAndForSlowWork)
{
    AppState state;
    const AnswerRequest slow = [](http::Request&) {
        std::this_thread::sleep_for(50ms);
        return http::text(200, "a");
    };
    // Without the header the call waits the full 50 ms, although its limit is 1 ms.
    auto plain = support::make_request("POST", "/");
    EXPECT_EQ(answer_in_time(state, plain, slow, 1ms).status, 200);
    auto quick = support::make_request("POST", "/", patient);
    EXPECT_EQ(answer_in_time(state, quick, slow, 10s).status, 200);
    EXPECT_THROW(get_later_answer(state, support::make_request("GET", "/", {}, {}, {{"id", "x"}})), ApiError);
}

}
