#include "providers/offers.h"

#include <gtest/gtest.h>

#include "support/models.h"

namespace {

/// A user types the price in one field, mostly that of the size that his service names.
TEST(PicturePrices, OnCardsAreThoseThatCount)
{
    const struct {
        const char* model;
        const char* protocol;
        Json prices; // as typed
        Json offered;
    } cases[] = {
        {"gpt-image-1", "openai-v1-images-generations", {{"4K", 0.4}}, {{"1K", 0.4}}},
        {"gpt-image-1", "openai-v1-images-generations", {{"1K", 0.1}, {"4K", 0.4}}, {{"1K", 0.1}}},
        {"gpt-image-2", "openai-v1-images-generations", {{"4K", 0.4}}, {{"4K", 0.4}}},
        {"doubao-seedream-5-0-pro-260628", "volcengine-seedream-image", {{"4K", 0.4}}, {{"2K", 0.4}}},
        {"wan2.7-image-pro", "dashscope-native-image", Json::object(), Json::object()},
        {"unheard-of", "openai-v1-chat-image", {{"2K", 0.2}}, {{"1K", 0.2}}},
    };
    for (const auto& [model, protocol, prices, offered] : cases) {
        Json settings = make_model_settings("https://relay.test", {{model, protocol}});
        settings["models"][0]["resolutions"] = {"1K", "2K", "4K"};
        settings["routes"][model][0]["imagePricesYuan"] = prices;
        const EffectiveSettings effective(Json{{"apiSettingsV2", settings}});
        const Json entry = list_offered_models(effective)[0];
        EXPECT_EQ(entry["imagePricesYuan"], offered) << model;
        const UpstreamRoute route = resolve_upstream_routes(effective, model).front();
        for (const Json& resolution : entry["resolutions"]) {
            EXPECT_EQ(find_picture_price(route, resolution.get<std::string>()),
                get_json_member(offered, resolution.get<std::string>()))
                << model << resolution;
        }
    }
}

/// Cards would offer a mask that never arrives, and the edit would be paid.
TEST(OfferedPictures, AreThoseOfTheWayInWhichTheyAreOrdered)
{
    const Json settings
        = make_model_settings("https://api.apimart.ai", {{"gpt-image-2", "openai-v1-images-generations"}});
    const EffectiveSettings effective(Json{{"apiSettingsV2", settings}});
    EXPECT_EQ(list_offered_models(effective)[0]["providerProtocol"], "apimart-v1-async-image");
}

TEST(OfferedFilms, SayWhereTheirMakerTakesNoOrderOfOurs)
{
    const std::string film = "doubao-seedance-2-0", protocol = "seedance2-openai-video-stream";
    Json settings = make_model_settings("https://ark.cn-beijing.volces.com/api/v3", {{film, protocol}});
    const auto offer
        = [&] { return list_offered_models(EffectiveSettings(Json{{"apiSettingsV2", settings}}))[0]; };
    EXPECT_TRUE(offer().contains("refusal"));
    // A backup takes what the first one can't.
    Json relay = settings["connections"][0];
    relay.update({{"id", "relay"}, {"baseUrl", "https://relay.test"}});
    settings["connections"].push_back(relay);
    settings["routes"][film].push_back({{"connectionId", "relay"}});
    EXPECT_FALSE(offer().contains("refusal"));
}

}
