#pragma once

#include "base/json.h"

/// What the assistant and its model have agreed on, contract.json:
///   kinds         the kinds of canvas nodes that an answer may name
///   createKinds   those of them that it may create
///   instructions  what the model is told, one text
///   ports         those of each kind; "ai-image-openai" stands for all kinds of image generation
const Json& load_workflow_contract();
