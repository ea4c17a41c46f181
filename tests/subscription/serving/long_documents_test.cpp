#include "subscription/serving/long_documents.h"

#include <future>

#include <gtest/gtest.h>

namespace {

using subscription::Content;
using subscription::LongDocuments;

Content withLinks(std::size_t count) {
  Content content;
  content.External.resize(count);
  return content;
}

TEST(LongDocumentsTest, WaitForEachOtherAndHoldUpNoUsualOne) {
  LongDocuments documents([] { return 0; });
  auto first = documents.Begin(withLinks(15'000)).value();
  EXPECT_NE(first, nullptr);
  EXPECT_NE(documents.Begin(withLinks(1'000)).value(), nullptr);

  std::vector<std::future<bool>> others;
  for (int i = 0; i < 17; ++i)
    others.push_back(
        std::async(std::launch::async, [&] { return documents.Begin(withLinks(15'000)).has_value(); }));
  const auto isAnswered = [](const std::future<bool>& one) {
    return one.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  };
  while (!std::ranges::any_of(others, isAnswered)) std::this_thread::yield();  // the last one is refused
  EXPECT_EQ(documents.Begin(withLinks(100)).value(), nullptr);
  first.reset();
  EXPECT_EQ(std::ranges::count_if(others, [](std::future<bool>& one) { return one.get(); }), 16);
  EXPECT_NE(documents.Begin(withLinks(100'000)).value(), nullptr);
}

TEST(LongDocumentsTest, AreWrittenAsManyAtOnceAsMemoryAllows) {
  LongDocuments documents([] { return 4'000'000'000; });
  std::vector<LongDocuments::Place> places;
  for (int i = 0; i < 10; ++i) places.push_back(documents.Begin(withLinks(10'000)).value());
  EXPECT_EQ(std::ranges::count(places, nullptr), 0);
}

}  // namespace
