// Finds the row of a route table that a request belongs to. It knows no handlers.
//
//   "/api/sessions/{id}/state"   {id} stands for one segment
//   "/api/files/{*path}"         {*path} for all the rest, slashes included
//
// Fixed segments win over parameters. An empty segment, so also a slash at the end, matches
// none; only "{*path}" may hold them.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvid::http {

struct RouteMatch {
  std::optional<size_t> row;
  std::vector<std::string> parameters;  // percent-decoded, in order
  /// Without a row: the methods that the path has, as the Allow header of a 405 answer names them.
  /// Empty when no row has the path.
  std::string allowed_methods;
};

class Router {
 public:
  /// Rows count from 0 in the order of these calls.
  void add(std::string_view method, std::string_view pattern);

  /// `path` as sent, still percent-encoded. HEAD finds the row of GET.
  RouteMatch match(std::string_view method, std::string_view path) const;

 private:
  struct Row {
    std::string method;
    size_t index;
  };
  /// What may follow a path's first segments.
  struct Node {
    std::vector<Row> rows;  // the path ends here
    std::map<std::string, Node, std::less<>> fixed;
    std::unique_ptr<Node> parameter;
    std::vector<Row> rest;
  };
  static const std::vector<Row>* find(const Node& node, std::string_view path,
                                      std::vector<std::string_view>& parameters);

  Node root_;
  size_t count_ = 0;
};

}  // namespace corvid::http
