#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

#include "base/json.h"

/// The identities of the models in a list. Two models are the same when their ids agree, or when both
/// have the same kind and the same upstream id; letter case counts only in the kind.
class ModelIdentities {
public:
    ModelIdentities() = default;
    explicit ModelIdentities(const Json& models);

    bool contains(std::string_view id, std::string_view kind, std::string_view upstream_model_id) const;
    bool contains(const Json& model) const;
    void add(const Json& model);

private:
    std::unordered_set<std::string> ids_;
    std::unordered_set<std::string> upstream_ids_; // with the kind in front
};

/// The model record of an older model configuration or of a row of the catalog.
Json build_model_record(const Json& config, bool builtin);

/// True for configurations of hidden image versions and withdrawn models: they become no model.
bool is_excluded_catalog_model(const Json& config);

/// Appends the record unless `known` has the same model already; tells whether it did.
bool push_unique_model(Json& models, ModelIdentities& known, Json record);

/// The models of the catalog in their order, all disabled. Built once.
const Json& build_builtin_model_list();

/// The identities of build_builtin_model_list.
const ModelIdentities& builtin_model_identities();
