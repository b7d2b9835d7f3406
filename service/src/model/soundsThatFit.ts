/*
 * Opens a model's stream, and if that fails as too long, tries once more with a note in place of
 * each of the user's sounds. Other errors, and questions without sounds, fail as before.
 */
import type { LanguageModelMiddleware } from "ai";
import { describeModelFailure } from "./providerErrors.ts";

type Prompt = Parameters<NonNullable<LanguageModelMiddleware["wrapStream"]>>[0]["params"]["prompt"];

/** Asks without the attached sounds when they are too long for the model: what it is asked can mostly be done without. */
export const SOUNDS_THAT_FIT: LanguageModelMiddleware = {
  specificationVersion: "v4",
  async wrapStream({ doStream, model, params }) {
    try {
      return await doStream();
    } catch (error) {
      const isTooLong = describeModelFailure(error).code === "CONTEXT_WINDOW_EXCEEDED";
      if (!isTooLong || !params.prompt.some(hasSound)) throw error;
      // This calls the wrapped model directly, so a second failure goes to the caller without
      // another try.
      return model.doStream({ ...params, prompt: withoutSounds(params.prompt) });
    }
  },
};

const LEFT_OUT = {
  type: "text",
  text: "(The studio: this sound was too long for you beside the conversation, so you don't hear it. Say so where it matters.)",
} as const;

const isSound = (part: object): boolean =>
  "mediaType" in part && typeof part.mediaType === "string" && part.mediaType.startsWith("audio/");

/**
 * The role is checked first because a system message's content is a string. `withoutSounds` must
 * replace the same parts that this finds.
 */
const hasSound = ({ role, content }: Prompt[number]): boolean => role === "user" && content.some(isSound);

const withoutSounds = (prompt: Prompt): Prompt =>
  prompt.map((message) =>
    message.role === "user"
      ? { ...message, content: message.content.map((part) => (isSound(part) ? LEFT_OUT : part)) }
      : message,
  );
