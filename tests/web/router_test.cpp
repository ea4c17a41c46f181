/*
 * Checks which pattern a request path ends up with when several fit, and what its parameters are.
 * The handlers answer with their own pattern and parameters, so the response body tells which
 * route was taken.
 */
#include "web/router.h"

#include <gtest/gtest.h>

namespace {

// At each segment a written-out name goes before a parameter, but the search must return if that
// leads nowhere: "/clients/del/ips/1" first enters "del", finds no "ips" route there and ends at
// "/clients/:id/ips/:ip" with id=del.
TEST(RouterTest, PrefersWrittenOutSegmentsAndFindsTheWayBack) {
  web::Router router;
  for (const std::string pattern : {"/clients/:email", "/clients/:email/detach", "/clients/:id/ips/:ip",
                                    "/clients/del/:email", "/clients/add", "/clients/"})
    router.Add("POST", pattern, [](web::Request& request) {
      std::string text = request.Pattern;
      for (const auto& [name, value] : request.Parameters) text += " " + name + "=" + value;
      return web::Response{.Body = text};
    });
  router.Add("GET", "/clients/add", [](web::Request&) { return web::Response{.Body = "read"}; });
  // Segments are split before they are decoded, so "a%2Fb" stays one value, and a plus sign isn't
  // turned into a space. HEAD is served by the GET route.
  const struct {
    const char* method;
    const char* target;
    const char* answer;
  } cases[] = {
      {"POST", "/base/clients/add?x=1", "/clients/add"},
      {"POST", "/base/clients/a%20b+c", "/clients/:email email=a b+c"},
      {"POST", "/base/clients/del/a%2Fb", "/clients/del/:email email=a/b"},
      {"POST", "/base/clients/del", "/clients/:email email=del"},
      {"POST", "/base/clients/del/detach", "/clients/del/:email email=detach"},
      {"POST", "/base/clients/del/ips/1", "/clients/:id/ips/:ip id=del ip=1"},
      {"POST", "/base/clients/x/detach", "/clients/:email/detach email=x"},
      {"POST", "/base/clients/", "/clients/"},
      {"GET", "/base/clients/add", "read"},
      {"HEAD", "/base/clients/add", "read"},
      {"GET", "/base/clients/x", ""},
      {"POST", "/base/clients/x/other", ""},
      {"POST", "/base/clients", ""},
      {"POST", "/clients/add", ""},
      {"POST", "*", ""},
  };
  for (const auto& [method, target, answer] : cases) {
    web::Request request{.Method = method, .Target = target, .BasePath = "/base/"};
    const web::Response response = router.Handle(request);
    EXPECT_EQ(response.Body, answer) << method << " " << target;
    // An empty expected answer stands for 404.
    EXPECT_EQ(response.Status, *answer ? 200 : 404) << method << " " << target;
  }
}

}  // namespace
