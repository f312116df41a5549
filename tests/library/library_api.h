#pragma once

#include "image/encode.h"
#include "library/routes.h"
#include "records/canvas_assets.h"
#include "support/canvas_api.h"

/// A program with data of its own, connected to a library.
struct Installation {
    Installation(const std::string& library, const std::string& author)
    {
        router.add(library_routes());
        std::filesystem::create_directories(state.app_dir);
        connect(library, author);
    }

    http::Response request(
        const std::string& method, const std::string& path, http::Headers headers = {}, std::string body = {})
    {
        http::Request request = support::make_request(
            method, "/api/shared-library/" + path, std::move(headers), std::move(body));
        return router.handle(state, request);
    }

    Answer get(const std::string& path) { return CanvasApi::read(request("GET", path)); }
    Answer send(const std::string& method, const std::string& path, const Json& body)
    {
        return CanvasApi::read(
            request(method, path, {{"content-type", "application/json"}}, json_value_to_string(body)));
    }

    Answer connect(const std::string& library, const std::string& author)
    {
        return send("PUT", "config", {{"sharedLibraryRoot", library}, {"authorName", author}});
    }

    /// Publishes and returns the item.
    Json publish(const Json& body) { return send("POST", "publish", body).body["item"]; }
    Json publish_prompt(const std::string& title, const Json& tags = Json::array())
    {
        return publish({{"kind", "prompt"}, {"title", title}, {"prompt", "一只猫"}, {"tags", tags}});
    }
    /// A template of one node that shows an asset of the canvas.
    Json publish_template(const Json& asset, const Json& more = Json::object())
    {
        const Json node{{"id", "n"}, {"kind", "image-display"}, {"assetId", asset["id"]}};
        Json body{{"kind", "template"}, {"canvasId", canvas["id"]}, {"title", "模板"},
            {"graph", {{"nodes", {node}}}}};
        body.update(more);
        return publish(body);
    }

    /// Stores a file with the canvas.
    Json put_asset(std::string_view bytes, std::string_view type)
    {
        return store_canvas_asset(state, canvas, bytes, type);
    }
    Json put_picture(std::uint32_t colour = 0x336699FF)
    {
        return put_asset(encode_png(Image(100, 50, colour)), "image/png");
    }

    CanvasState state;
    http::Router router;
    Json canvas = state.put_canvas();
};

/// Two installations that share one library.
struct LibraryApi : testing::Test {
    std::filesystem::path item_file(const Json& item, const char* suffix = ".json") const
    {
        return root / "items" / (get_json_str(item, "id") + suffix);
    }
    /// Replaces members of a stored record.
    void change_record(const Json& item, const Json& members) const
    {
        Json record = read_json_guarded(item_file(item));
        record.update(members);
        put_file(item_file(item), json_value_to_string(record));
    }
    std::size_t count_files(const char* name) const
    {
        return std::distance(std::filesystem::directory_iterator(root / name), {});
    }

    TemporaryFolder folder;
    const std::filesystem::path root = folder / "library";
    Installation anna{root, "安娜"};
    Installation ben{root, "Ben"};
};

inline constexpr const char* unreachable_text = "无法访问共享资源库，请检查网络、目录和读写权限";
inline constexpr const char* damaged_text = "共享资源格式无效或文件已损坏";
inline constexpr const char* missing_text = "资源已不存在";
inline constexpr const char* length_text = "请检查名称或内容长度";
inline constexpr const char* private_text = "内容可能包含密钥、网址或本机路径，请移除后再发布";
