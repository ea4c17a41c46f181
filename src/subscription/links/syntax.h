// Putting a share link together from its parts. Apps read these links, so the escaping is part of the format.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace subscription {

// The parameters of a link, or the text members of a VMess link. The names must be string literals.
using LinkParams = std::map<std::string_view, std::string>;

// Leaves the parameter as it is if `value` is empty.
void SetIfGiven(LinkParams& params, std::string_view name, std::string_view value);

// Like UrlEncode, but keeps "$&+:=@".
std::string PathEscape(std::string_view text);

// Appends the description in the form that Happ shows below a server's name, unless it is empty.
std::string WithServerDescription(std::string remark, std::string_view description);

// Escapes a remark, except for a server description at its end, which Happ would not find otherwise.
std::string EscapeLinkFragment(std::string_view remark, std::string (*escape)(std::string_view));

// Appends the parameters, sorted by name and including empty ones, and the remark unless it is empty. A space
// becomes "%20": not all apps read "+" as one.
std::string AppendQueryAndFragment(std::string link, const LinkParams& params, std::string_view remark);

}  // namespace subscription
