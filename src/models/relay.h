#pragma once

#include <string>

/// A relay whose keys can be added many at once.
struct RelayProvider {
    // Addresses without a path. New connections use the second one.
    std::string main_endpoint;
    std::string regional_endpoint;
    std::string key_prefix; // of every key
    std::string token_prefix; // of tokens that manage an account and call no model
};

/// The provider "suxi".
const RelayProvider& relay_provider();
