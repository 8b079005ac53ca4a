// The arguments of the built-in tools. One description of each record serves both sides: the model
// gets it as a JSON schema, and calls are decoded by it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/error.h"
#include "base/record.h"

namespace corvid {

struct ReadInput {
  std::string path;
  std::optional<uint32_t> offset;
  std::optional<uint32_t> limit;

  static const std::string_view description;
  static const FieldList fields;
};

struct BashInput {
  std::string command;
  std::optional<double> timeout;

  static const std::string_view description;
  static const FieldList fields;
};

struct ReplaceEditJson {
  std::string old_text;
  std::string new_text;

  static const std::string_view description;
  static const FieldList fields;
};

struct EditInput {
  std::string path;
  std::vector<ReplaceEditJson> edits;

  static const std::string_view description;
  static const FieldList fields;
};

struct WriteInput {
  std::string path;
  std::string content;

  static const std::string_view description;
  static const FieldList fields;
};

struct GrepInput {
  std::string pattern;
  std::optional<std::string> path;
  std::optional<std::string> glob;
  std::optional<bool> ignore_case;
  std::optional<bool> literal;
  std::optional<uint32_t> context;
  std::optional<uint32_t> limit;

  static const std::string_view description;
  static const FieldList fields;
};

struct FindInput {
  std::string pattern;
  std::optional<std::string> path;
  std::optional<uint32_t> limit;

  static const std::string_view description;
  static const FieldList fields;
};

struct LsInput {
  std::optional<std::string> path;
  std::optional<uint32_t> limit;

  static const std::string_view description;
  static const FieldList fields;
};

namespace inputs_detail {
Json schema(std::string_view name, std::string_view description, std::span<const Field> fields);
AgentLoopError invalid_input(std::string_view tool, std::string_view reason);
}  // namespace inputs_detail

/// The schema that the model sees.
template <Record Input>
Json tool_input_schema() {
  return inputs_detail::schema(record_detail::type_name<Input>(), Input::description, Input::fields);
}

/// Reads a call's arguments; the error names the tool.
template <Record Input>
Result<Input, AgentLoopError> decode_tool_input(std::string_view tool, const Json& arguments) {
  auto input = from_json<Input>(arguments);
  if (!input) return std::unexpected(inputs_detail::invalid_input(tool, input.error().message));
  return *std::move(input);
}

}  // namespace corvid
