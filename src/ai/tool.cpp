#include "ai/tool.h"

namespace corvid {

constexpr std::array<Field, 1> JsonSchemaSampling::fields{field<&JsonSchemaSampling::strict>("strict")};
constexpr std::array<Field, 1> GrammarSampling::fields{field<&GrammarSampling::variants>("variants")};

constexpr std::array<Field, 4> Tool::fields{
    field<&Tool::name>("name"),
    field<&Tool::description>("description"),
    field<&Tool::parameters>("parameters"),
    field<&Tool::constrained_sampling>("constrainedSampling"),
};

}  // namespace corvid
