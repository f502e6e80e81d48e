// The details in which providers of one interface differ. The README tells what each is for.
import { type Static, Type } from "@sinclair/typebox";

const yes = Type.Boolean();
const ThinkingFormat = Type.Union(
  (["effort", "thinking", "enable_thinking", "reasoning", "none"] as const).map((format) => Type.Literal(format)),
);

export const Compat = Type.Partial(
  Type.Object({
    thinkingFormat: ThinkingFormat,
    returnsReasoning: yes,
    signsCalls: yes,
    maxTokensField: Type.String(),
    shortToolCallIds: yes,
    emptyText: yes,
    replyAfterResults: yes,
    usageUnasked: yes,
    promptCacheKey: Type.Union([yes, Type.String()]),
    cacheMarksFor: Type.String(),
    attribution: yes,
  }),
);
export type Compat = Static<typeof Compat>;
