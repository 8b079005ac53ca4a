#include "http/router.h"

#include "base/text.h"

namespace corvid::http {
namespace {

// Takes the next segment off a path, with the slash before it.
std::string_view take_segment(std::string_view& path) {
  path.remove_prefix(1);
  const std::string_view segment = path.substr(0, path.find('/'));
  path.remove_prefix(segment.size());
  return segment;
}

}  // namespace

void Router::add(std::string_view method, std::string_view pattern) {
  Node* node = &root_;
  std::vector<Row>* rows = nullptr;
  while (!pattern.empty() && !rows) {
    const std::string_view segment = take_segment(pattern);
    if (segment.starts_with("{*")) {
      rows = &node->rest;
    } else if (segment.starts_with('{')) {
      if (!node->parameter) node->parameter = std::make_unique<Node>();
      node = node->parameter.get();
    } else {
      node = &node->fixed[std::string(segment)];
    }
  }
  if (!rows) rows = &node->rows;
  rows->push_back({std::string(method), count_++});
}

const std::vector<Router::Row>* Router::find(const Node& node, std::string_view path,
                                             std::vector<std::string_view>& parameters) {
  if (path.empty()) return node.rows.empty() ? nullptr : &node.rows;
  std::string_view after = path;
  const std::string_view segment = take_segment(after);
  if (const auto next = node.fixed.find(segment); next != node.fixed.end())
    if (const auto* rows = find(next->second, after, parameters)) return rows;
  if (node.parameter && !segment.empty()) {
    parameters.push_back(segment);
    if (const auto* rows = find(*node.parameter, after, parameters)) return rows;
    parameters.pop_back();
  }
  if (node.rest.empty() || path.size() == 1) return nullptr;
  parameters.push_back(path.substr(1));
  return &node.rest;
}

RouteMatch Router::match(std::string_view method, std::string_view path) const {
  RouteMatch match;
  std::vector<std::string_view> parameters;
  const auto* rows = path.starts_with('/') ? find(root_, path, parameters) : nullptr;
  if (!rows) return match;

  const auto has = [&](std::string_view name) {
    const auto row = std::ranges::find(*rows, name, &Row::method);
    if (row != rows->end()) match.row = row->index;
    return match.row.has_value();
  };
  if (has(method) || (method == "HEAD" && has("GET"))) {
    for (const std::string_view parameter : parameters) match.parameters.push_back(percent_decode(parameter));
    return match;
  }
  for (const Row& row : *rows) {
    if (!match.allowed_methods.empty()) match.allowed_methods += ", ";
    match.allowed_methods += row.method == "GET" ? "GET, HEAD" : row.method;
  }
  return match;
}

}  // namespace corvid::http
