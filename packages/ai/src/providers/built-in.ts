// The providers that need nothing but a key or an account: their addresses and their ways.
import { type AccountPlace, korrinAccount, openRouterAccount } from "../accounts";
import type { Compat } from "../compat";
import type { OAuthDefinition } from "../types";

export interface BuiltInProvider {
  id: string;
  name: string;
  api?: string;
  baseUrl: string;
  /** Its addresses for other regions. A key holds in one region only. */
  elsewhere?: readonly string[];
  variables: readonly string[];
  compat?: Compat;
  account?(place: AccountPlace): OAuthDefinition;
}

function provider(
  id: string,
  name: string,
  baseUrl: string,
  variables: string[],
  compat: Compat = {},
): BuiltInProvider {
  return { id, name, baseUrl, variables, compat };
}

export const BUILT_IN_PROVIDERS: readonly BuiltInProvider[] = [
  {
    ...provider("anthropic", "Anthropic", "https://api.anthropic.com", ["ANTHROPIC_API_KEY"]),
    api: "anthropic-messages",
  },
  {
    // The `compat` is for users who put it behind a gateway that has only chat completions.
    ...provider("openai", "OpenAI", "https://api.openai.com/v1", ["OPENAI_API_KEY"], {
      maxTokensField: "max_completion_tokens",
      promptCacheKey: true,
    }),
    api: "openai-responses",
  },
  {
    ...provider("openrouter", "OpenRouter", "https://openrouter.ai/api/v1", ["OPENROUTER_API_KEY"], {
      thinkingFormat: "reasoning",
      cacheMarksFor: "anthropic/",
      // Keeps a session with the provider that holds its cache.
      promptCacheKey: "session_id",
      attribution: true,
    }),
    account: openRouterAccount,
  },
  provider(
    "google",
    "Google",
    "https://generativelanguage.googleapis.com/v1beta/openai",
    ["GEMINI_API_KEY", "GOOGLE_GENERATIVE_AI_API_KEY"],
    { signsCalls: true },
  ),
  provider("deepseek", "DeepSeek", "https://api.deepseek.com", ["DEEPSEEK_API_KEY"], {
    thinkingFormat: "thinking",
    returnsReasoning: true,
  }),
  provider("mistral", "Mistral", "https://api.mistral.ai/v1", ["MISTRAL_API_KEY"], {
    shortToolCallIds: true,
    usageUnasked: true,
    replyAfterResults: true,
    promptCacheKey: true,
  }),
  provider("groq", "Groq", "https://api.groq.com/openai/v1", ["GROQ_API_KEY"], { usageUnasked: true }),
  provider("xai", "xAI", "https://api.x.ai/v1", ["XAI_API_KEY"]),
  {
    ...provider("alibaba", "Alibaba", "https://dashscope-intl.aliyuncs.com/compatible-mode/v1", ["DASHSCOPE_API_KEY"], {
      thinkingFormat: "enable_thinking",
      emptyText: true,
    }),
    elsewhere: ["https://dashscope.aliyuncs.com/compatible-mode/v1"],
  },
  {
    ...provider("moonshotai", "Moonshot AI", "https://api.moonshot.ai/v1", ["MOONSHOT_API_KEY"], {
      maxTokensField: "max_completion_tokens",
      thinkingFormat: "thinking",
      returnsReasoning: true,
    }),
    elsewhere: ["https://api.moonshot.cn/v1"],
  },
  {
    ...provider("zai", "Z.AI", "https://api.z.ai/api/paas/v4", ["ZHIPU_API_KEY"], {
      thinkingFormat: "thinking",
      returnsReasoning: true,
    }),
    elsewhere: ["https://open.bigmodel.cn/api/paas/v4"],
  },
  provider("togetherai", "Together AI", "https://api.together.xyz/v1", ["TOGETHER_API_KEY"]),
  provider("fireworks-ai", "Fireworks AI", "https://api.fireworks.ai/inference/v1", ["FIREWORKS_API_KEY"]),
  provider("cerebras", "Cerebras", "https://api.cerebras.ai/v1", ["CEREBRAS_API_KEY"], { promptCacheKey: true }),
];

export function korrinProvider(gateway: string): BuiltInProvider {
  return { ...provider("korrin", "Korrin", `${gateway}/v1`, ["KORRIN_API_KEY"]), account: korrinAccount };
}

/** Listed beside chat models, but of no use to an agent, or not served over the interfaces that we speak. */
const NOT_FOR_CHAT =
  /embed|rerank|moderation|guard|whisper|tts|transcribe|audio|realtime|dall-e|image|video|sora|veo-|ocr|davinci|babbage|turbo-instruct|deep-research|computer-use|search-(preview|api)|-live|^aqa|lyria|^(o\d|gpt-[\d.]+)-pro/i;

export function isChatModel(id: string): boolean {
  return !NOT_FOR_CHAT.test(id);
}
