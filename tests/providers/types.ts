import type {
    CreateAuthTokenConfig,
    GenerateContentConfig,
    GenerationConfig,
    LiveClientMessage,
    Part,
    ResponseFormat,
    ThinkingLevel,
    Tool,
    ToolConfig,
    Type,
} from "@google/genai";
import type { ClientSecretCreateParams } from "openai/resources/realtime/client-secrets";
import type { RealtimeClientEvent } from "openai/resources/realtime/realtime";
import type { ResponseCreateParamsNonStreaming } from "openai/resources/responses/responses";

// The types of all that is sent to the providers, by the name that messages.mjs gives it.

// A value as JSON. The API reads these two enumerations in lower case, too, and writes them so in
// its own examples.
type Sent<T> = T extends Type | ThinkingLevel
    ? `${T}` | Lowercase<`${T}`>
    : T extends string
      ? `${T}`
      : T extends (infer Item)[]
        ? Sent<Item>[]
        : T extends object
          ? { [Key in keyof T]: Sent<T[Key]> }
          : T;

interface Content {
    role?: "user" | "model";
    parts: Part[];
}

export type GeminiLive = Sent<LiveClientMessage>;
export type GeminiToken = Sent<CreateAuthTokenConfig>;
export type GeminiQuestion = Sent<{
    store: Extract<GenerateContentConfig["store"], false>; // or Google keeps the question
    contents: Content[];
    systemInstruction?: Content;
    tools?: Tool[];
    toolConfig?: ToolConfig;
    // The API takes one format where the package has a list.
    generationConfig: Omit<GenerationConfig, "responseFormat"> &
        Pick<GenerateContentConfig, "responseJsonSchema"> & { responseFormat?: ResponseFormat };
}>;

export type OpenAILive = RealtimeClientEvent;
export type OpenAISecret = ClientSecretCreateParams;
export type OpenAIQuestion = ResponseCreateParamsNonStreaming;
