import {
  type ChatTurnAudioEntry,
  chatAttachmentDataOfPart,
  chatAttachmentPartAgentText,
  isCompactionSummaryMessage,
  isSteerGuidanceMessage,
} from "@corvane/agent-contracts";
import { convertToModelMessages, type FilePart, type ModelMessage, type TextPart, type UIMessage } from "ai";
import { ALL_TOOLS } from "./offeredTools.ts";
import { withShortResults } from "./shortResults.ts";
import { selectionOf, songNamesOf, studioStateOf, takenBackOperations } from "./studioState.ts";

interface TurnFacts {
  /** What the studio shows, as it was when the turn began. */
  readonly clientContext?: object;
  /** Attached sounds, for models that can listen. */
  readonly turnAudio: readonly ChatTurnAudioEntry[];
  /** The agent has changed something in this chat by way of another studio, or before this one signed in anew. */
  readonly hasChangesFromElsewhere?: boolean;
}

const FROM_ELSEWHERE =
  "Some of your changes in this chat may have been made on another device. What the person has undone there since isn't marked here: look before you go on from it.";

/**
 * The conversation as a model takes it. The studio's state stands in the message that began the turn: so it stays in its
 * place while the turn goes on, and all that comes before can be kept by the provider.
 */
export async function modelMessagesOf(
  messages: readonly UIMessage[],
  { clientContext, turnAudio, hasChangesFromElsewhere }: TurnFacts,
): Promise<ModelMessage[]> {
  const asked = messages.findLast(
    (message) => message.role === "user" && !isSteerGuidanceMessage(message) && !isCompactionSummaryMessage(message),
  );
  const takenBack = takenBackOperations(clientContext);
  const names = clientContext && songNamesOf(clientContext);
  const askedAt = asked ? messages.indexOf(asked) : -1;
  const sounds = new Map<unknown, FilePart>();
  const converted: ModelMessage[] = [];
  for (const [index, message] of messages.entries()) {
    // What the service itself tells the model comes from nobody else.
    if (message.role === "system") continue;
    const own = await convertToModelMessages([withShortResults(message, takenBack)], {
      tools: ALL_TOOLS,
      ignoreIncompleteToolCalls: true,
      convertDataPart(part) {
        const id = chatAttachmentDataOfPart(part)?.attachmentId;
        const listening = turnAudio.find(({ attachmentId }) => attachmentId === id);
        const text = chatAttachmentPartAgentText(part, { listening });
        if (!text) return undefined;
        const told: TextPart = { type: "text", text };
        if (listening) sounds.set(told, { type: "file", data: listening.data, mediaType: listening.mediaType });
        return told;
      },
    });
    const heard = own.map((each) => withSounds(index < askedAt ? inItsOwnWords(each) : each, sounds));
    // Each message means its own by "this", also when the agent comes back to one whose turn was stopped. What was written
    // while the turn goes on has newer names than the studio's state.
    const selected = selectionOf(message, index <= askedAt ? names : undefined);
    const state =
      message === asked && clientContext
        ? { ...studioStateOf(clientContext, selected), ...(hasChangesFromElsewhere && { otherDevice: FROM_ELSEWHERE }) }
        : selected && { selected };
    converted.push(...(state ? heard.map((each) => withState(each, state)) : heard));
  }
  const told = converted.map(withoutLastThoughts).filter(({ content }) => content.length > 0);
  // Some models refuse a conversation that ends with their own words, and others take the reply for finished.
  return told.at(-1)?.role === "assistant" ? [...told, { role: "user", content: BROKEN_OFF }] : told;
}

const BROKEN_OFF =
  "(The studio: the connection broke here, in the middle of your reply. The person sees what you have written up to here. Go on with the next sentence, without repeating anything.)";

/**
 * A reply that was stopped may end with some, or with the empty line around them. Providers refuse that, and all that is
 * said in the chat from then on.
 */
function withoutLastThoughts(message: ModelMessage): ModelMessage {
  if (message.role !== "assistant" || typeof message.content === "string") return message;
  const end = message.content.findLastIndex((part) => part.type !== "reasoning" && !isBlank(part)) + 1;
  return { ...message, content: message.content.slice(0, end) };
}

const isBlank = (part: object): boolean => "text" in part && String(part.text).trim() === "";

/**
 * OpenAI gives out its thoughts for the same account alone. After another key was entered, it would refuse them, and with
 * them all that is said in the chat from then on.
 */
function inItsOwnWords(message: ModelMessage): ModelMessage {
  if ((message.role !== "assistant" && message.role !== "tool") || typeof message.content === "string") return message;
  const content = message.content.map((part) => {
    if (!("providerOptions" in part) || !part.providerOptions?.openai) return part;
    const { providerOptions, ...said } = part;
    const { openai: _, ...others } = providerOptions;
    return Object.keys(others).length > 0 ? { ...said, providerOptions: others } : said;
  });
  return { ...message, content } as ModelMessage;
}

/** Each sound behind the words that announce it: with several of them, the model couldn't tell which is which. */
function withSounds(message: ModelMessage, sounds: ReadonlyMap<unknown, FilePart>): ModelMessage {
  if (message.role !== "user" || typeof message.content === "string") return message;
  const content = message.content.flatMap((part) => {
    const sound = sounds.get(part);
    return sound ? [part, sound] : part;
  });
  return { ...message, content };
}

function withState(message: ModelMessage, state: object): ModelMessage {
  if (message.role !== "user") return message;
  const { content } = message;
  const said = typeof content === "string" ? [{ type: "text", text: content } satisfies TextPart] : content;
  const text = `<studio-state>\n${JSON.stringify(state).replaceAll("<", "\\u003c")}\n</studio-state>`;
  return { ...message, content: [{ type: "text", text }, ...said] };
}
