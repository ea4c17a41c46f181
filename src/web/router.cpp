/*
 * Finds the handler for a request in a tree with one level per path segment. Add grows a branch
 * for each pattern. Handle takes the path below the base path, lets find descend, and runs the
 * handler with the pattern and parameters filled in. Whatever has no route goes to otherwise_.
 */
#include "web/router.h"

#include "base/encoding/encoding.h"
#include "web/base_path.h"

namespace web {
namespace {

// "/a/b" gives "a" and leaves "/b".
std::string_view cutSegment(std::string_view& path) {
  // Drops the first character unseen, so the path must not be empty and should start with "/".
  path.remove_prefix(1);
  const std::string_view segment = path.substr(0, path.find('/'));
  path.remove_prefix(segment.size());
  return segment;
}

}  // namespace

// "/a/:id" leads to the segment "a" and below it to the parameter "id". Adding the same method and
// pattern again replaces the handler.
void Router::Add(const std::string& method, std::string_view pattern, Handler handler) {
  Node* node = &root_;
  for (std::string_view rest = pattern; !rest.empty();) {
    const std::string segment(cutSegment(rest));
    node = segment.starts_with(':') ? &node->parameters[segment.substr(1)] : &node->segments[segment];
  }
  node->routes[method] = {std::string(pattern), std::move(handler)};
}

Response Router::Handle(Request& request) const {
  const std::string_view path = request.Path();
  const auto below = PathBelow(request.BasePath, path);
  if (!below) return otherwise_(request);
  const Route* route = find(root_, path.substr(path.size() - below->size() - 1), request);  // from its "/"
  if (!route) return otherwise_(request);
  request.Pattern = route->pattern;
  return route->handler(request);
}

// Fixed segments go before parameters, so "/a/new" wins over "/a/:id". If the fixed branch has no
// route further down, the parameters are tried after all.
const Router::Route* Router::find(const Node& node, std::string_view path, Request& request) {
  if (path.empty()) {
    // HEAD uses the route of GET.
    const auto found = node.routes.find(request.Method == "HEAD" ? "GET" : request.Method);
    return found == node.routes.end() ? nullptr : &found->second;
  }
  const std::string_view segment = cutSegment(path);
  if (const auto next = node.segments.find(segment); next != node.segments.end())
    if (const Route* route = find(next->second, path, request)) return route;
  // A parameter needs a value: "/a/" doesn't match "/a/:id".
  if (segment.empty()) return nullptr;
  for (const auto& [name, next] : node.parameters) {
    if (const Route* route = find(next, path, request)) {
      // Set only on the way back from a match, so failed branches leave nothing behind. Decoding
      // after the split keeps a "%2F" within its value.
      request.Parameters[name] = UrlDecode(segment);
      return route;
    }
  }
  return nullptr;
}

}  // namespace web
