/*
 * Asks the chosen model for a summary of a conversation or a title for a chat, each with at most
 * one retry. They fail differently: an error of the summary reaches the caller, while that of the
 * title is logged and the first message serves instead.
 */
import { normalizeChatTitle } from "@corvane/agent-contracts";
import { generateText } from "ai";
import type { ChosenModel } from "./chooseModel.ts";
import { describeModelFailure } from "./providerErrors.ts";

// What the service itself asks the model beside the conversation.

export async function summarizeConversation({ model }: ChosenModel, conversation: string): Promise<string> {
  const { text } = await generateText({
    model,
    instructions: `Condense a conversation between a musician and the agent of a music studio, so that the agent can go on without the original. Keep what was asked and decided, what the music is like now (tracks, clips, keys, sounds, by their names), what was tried and refused, and what is still open. Leave out greetings, measurements that are out of date, and how things were done. At most 500 words.`,
    prompt: conversation,
    maxRetries: 1,
  });
  return text;
}

/** The message itself, if the model has nothing better: a chat without a title looks like all others. */
export async function titleOf({ model }: ChosenModel, firstMessage: string): Promise<string> {
  const answer = await generateText({
    model,
    instructions:
      "Give a conversation in a music studio a title: two to five words, in the language of the message, without quotation marks or a full stop. Answer with the title alone.",
    prompt: firstMessage.slice(0, 2000),
    maxRetries: 1,
  }).catch((error) => console.warn("The model found no title for a chat:", describeModelFailure(error).error));
  // After a failure `answer` is undefined, since the catch returns nothing, and the title becomes
  // empty. Otherwise quotation marks and full stops at the ends go: `"Louder drums."` becomes
  // `Louder drums`.
  const title = answer?.text.replace(/^["'“„]+|["'”.]+$/g, "") ?? "";
  return normalizeChatTitle(title) || normalizeChatTitle(firstMessage);
}
