// The routes of metric series: their last path parameter is ":bucket", the seconds between two points.
#pragma once

#include "api/frame/route.h"
#include "base/text/text.h"
#include "base/time/metric_history.h"

namespace api {

// Returns the newest points of a series. `Point` is made of a time and a value.
template <class Point = MetricSample>
Answer PointsOf(const MetricHistory& history, const std::string& series, const web::Request& request,
                UnixMs now) {
  constexpr std::int64_t mostPoints = 60;
  const std::int64_t bucket = ParseInteger(request.Parameters.at("bucket")).value_or(0);
  if (!IsAllowedHistoryBucket(bucket)) return Answer(Fail("unsupported bucket")).Saying("invalid bucket");
  std::vector<Point> points;
  for (const auto& [time, mean] : history.Aggregate(series, bucket, mostPoints, now))
    points.push_back({time, mean});
  return points;
}

}  // namespace api
