/*
 * Sends pieces through a PieceJoiner and checks which come out joined, and in what order.
 */
#include "server/engine/piece_joiner.h"

#include <gmock/gmock.h>

namespace corvid::server {
namespace {

// `reply` stands for the whole reply so far, `delta` for what this piece adds to it.
Json piece(std::string_view kind, int index, std::string_view delta, std::string_view reply) {
  return {{"type", "message_update"},
          {"message", reply},
          {"assistantMessageEvent", {{"type", kind}, {"contentIndex", index}, {"delta", delta}}}};
}

TEST(PieceJoiner, JoinsPiecesOfOneBlockOnceTheReplyIsLong) {
  std::vector<std::string> told;
  PieceJoiner joiner([&](const Json& event) {
    const Json* step = find_member(event, "assistantMessageEvent");
    told.push_back(step ? write_json({step->at("delta"), event.at("message")}) : write_json(event));
  });
  // 100 is below the limit of 4096, so this one is told at once and the next can't join it.
  joiner.take(piece("text_delta", 0, "a", "a"), 100);
  joiner.take(piece("text_delta", 0, "b", "ab"), 5000);
  joiner.take(piece("text_delta", 0, "c", "abc"), 5000);
  // Another index begins another block, which sends "bc" on. The piece after it has the same index
  // but another kind, and isn't joined either.
  joiner.take(piece("text_delta", 1, "d", "abc d"), 5000);
  joiner.take(piece("thinking_delta", 1, "e", "abc d e"), 5000);
  // Large, but no piece: the held "e" must come out before it.
  joiner.take("end", 5000);
  EXPECT_THAT(told, testing::ElementsAre(R"(["a","a"])", R"(["bc","abc"])", R"(["d","abc d"])",
                                         R"(["e","abc d e"])", R"("end")"));
  joiner.take(piece("text_delta", 2, "f", "f"), 5000);
  // Spins until the 50 ms are over; the maximum means that nothing is held any more.
  while (joiner.tell_in_time() != PieceJoiner::Clock::time_point::max()) {
  }
  EXPECT_EQ(told.back(), R"(["f","f"])");
}

}  // namespace
}  // namespace corvid::server
