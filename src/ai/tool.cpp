/*
 * Ties the members of the tool types to their key names, one table for each type;
 * constrained_sampling goes by "constrainedSampling", the others by their own names.
 */
#include "ai/tool.h"

namespace corvid {

constexpr Field json_schema_sampling_fields[]{field<&JsonSchemaSampling::strict>("strict")};
constexpr FieldList JsonSchemaSampling::fields = json_schema_sampling_fields;
constexpr Field grammar_sampling_fields[]{field<&GrammarSampling::variants>("variants")};
constexpr FieldList GrammarSampling::fields = grammar_sampling_fields;

constexpr Field tool_fields[]{
    field<&Tool::name>("name"),
    field<&Tool::description>("description"),
    field<&Tool::parameters>("parameters"),
    field<&Tool::constrained_sampling>("constrainedSampling"),
};
constexpr FieldList Tool::fields = tool_fields;

}  // namespace corvid
