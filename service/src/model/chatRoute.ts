/*
 * Answers a chat turn with a streamed model reply, and lists the model presets that a user can
 * choose from. A turn is checked, saved if the service keeps the chat, shortened to the model's
 * window and sent; the reply goes to the studio as it comes and is saved at its end. `windows` and
 * `compactor` outlive a request: a prompt refused as too long is reported to `windows`, which the
 * next turn asks for the size to shorten to. What fails during the stream reaches the studio as
 * JSON within it.
 */
import { randomUUID } from "node:crypto";
import type { ServerResponse } from "node:http";
import {
  CONTEXT_COMPACTED_HEADER,
  chatTurnAudioSchema,
  condensedMessageIds,
  EFFORT_LEVELS,
  firstUserMessageText,
  isCompactionSummaryMessage,
  isDefaultChatTitle,
  modelAcceptsAudioInput,
} from "@corvane/agent-contracts";
import { AGENT_PRESET_IDS, apiContracts } from "@corvane/api-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { pipeUIMessageStreamToResponse, streamText, toUIMessageStream, type UIMessage } from "ai";
import { z } from "zod";
import type { SignedIn } from "../accounts/sessions.ts";
import type { ForUsers } from "../accounts/signedIn.ts";
import { changeChat, findChat, keepChat } from "../chats/chatRows.ts";
import { type KeptMessages, messageSchema } from "../chats/keptMessages.ts";
import { keepSummary, withKeptSummary } from "../chats/keptSummary.ts";
import { notFound } from "../http/refusal.ts";
import { MIB, readJson } from "../http/requestBody.ts";
import { contractRoute, type Route, route } from "../http/router.ts";
import { readUserSettings } from "../settings/userSettings.ts";
import type { ServiceDatabase } from "../store/openDatabase.ts";
import type { ChosenModel, ModelChooser } from "./chooseModel.ts";
import { condensedTokensOf, createCompactor } from "./compaction.ts";
import { condensedTurnsOf } from "./condensedTurns.ts";
import { modelMessagesOf } from "./conversation.ts";
import { withoutFirstReadings } from "./fullTurn.ts";
import { describePresets } from "./modelPresets.ts";
import { createModelWindows, isHardlyAnything } from "./modelWindows.ts";
import { ALL_TOOLS, offeredTools, TOOL_INPUT_REPAIRS } from "./offeredTools.ts";
import { describeModelFailure } from "./providerErrors.ts";
import { summarizeConversation, titleOf } from "./smallQuestions.ts";
import { takenBackOperations } from "./studioState.ts";
import { SYSTEM_PROMPT } from "./systemPrompt.ts";
import { failUselessEnds } from "./uselessEnds.ts";

/**
 * Room for a whole list of messages and the turn's audio in one body.
 */
const MAX_CHAT_BYTES = 96 * MIB;
/** Long thinking sends nothing, and a silent connection may be cut. */
const KEEP_ALIVE_MS = 15_000;

/**
 * There is at least one message, which the route relies on when it takes the last one. A request
 * that names no `persistenceMode` is kept by the service.
 */
const chatSchema = z.object({
  chatId: z.string(),
  messages: z.array(messageSchema).min(1),
  clientContext: z.record(z.string(), z.unknown()).optional(),
  model: z.string().optional(),
  reasoningEffort: z.enum(EFFORT_LEVELS).optional(),
  effortPreset: z.enum(AGENT_PRESET_IDS).optional(),
  persistenceMode: z.enum(["client", "server"]).default("server"),
  turnAudio: chatTurnAudioSchema.optional(),
});

/** The agent's answers. */
export function modelRoutes(
  db: ServiceDatabase,
  kept: KeptMessages,
  models: ModelChooser,
  forUsers: ForUsers,
): Route[] {
  const windows = createModelWindows();
  const compactor = createCompactor();

  /** The chat that the service keeps; nothing for one that the studio keeps itself. */
  function keptChat(userId: string, { persistenceMode, chatId, clientContext }: z.infer<typeof chatSchema>) {
    // The context is an open record from the studio, so its project may be missing or of another
    // shape; then the chat is kept without one.
    const project = clientContext?.project;
    return persistenceMode === "server"
      ? keepChat(db, userId, chatId, isRecord(project) ? project.id : undefined)
      : undefined;
  }

  // Asks the model for a title while the chat still has its default one. The chat is read again
  // after the answer, since it may have been deleted or renamed meanwhile, and a title that
  // somebody chose must not be overwritten. If the question fails, that is only logged, and the
  // default title stays.
  async function giveTitle({ userId, sessionId }: SignedIn, chatId: string, model: ChosenModel): Promise<void> {
    const chat = findChat(db, userId, chatId);
    if (!chat || !isDefaultChatTitle(chat.title)) return;
    try {
      const title = await titleOf(model, firstUserMessageText(JSON.parse(chat.messages)));
      const present = findChat(db, userId, chatId);
      if (!title || !present || !isDefaultChatTitle(present.title)) return;
      changeChat(db, present, { title });
      kept.tellOfTitle(present, sessionId);
    } catch (error) {
      console.warn("A chat got no title:", describeModelFailure(error).error);
    }
  }

  return [
    route(
      "POST /agent/chat",
      forUsers(async ({ request, response, userId, sessionId }) => {
        // Has to come before the first wait, or a studio that leaves while its request is read or
        // its chat condensed would go unnoticed.
        const stopped = abortOnClose(response);
        const asked = await readJson(request, chatSchema, MAX_CHAT_BYTES);
        const { chatId } = asked;
        const chat = keptChat(userId, asked);
        const saved = chat && kept.save(chat, asked.messages, sessionId);
        // The saved list can hold messages that this studio didn't send, so it is cut after the
        // newest one that it did.
        const conversation = saved ? upTo(asked.messages.at(-1)!, saved.messages) : asked.messages;
        const chosen = await models.choose(userId, asked, readUserSettings(db, userId));
        const takenBack = takenBackOperations(asked.clientContext);
        const window = windows.tokensOf(userId, chosen.id);
        // Only a chat that the service keeps has a stored summary to start from; any other starts
        // from the messages as they were sent.
        const short = chat ? withKeptSummary(db, chatId, conversation) : conversation;
        const { messages, isCompacted } = await compactor.compact(chatId, window, short, takenBack, (text) =>
          summarizeConversation(chosen, text),
        );
        // Condensing may have taken a while. If the studio has left by now, the model isn't asked
        // and the summary isn't stored.
        if (stopped.aborted) return undefined;
        // The summary is for the model alone: the words that it stands for are the user's, and stay in the chat.
        const condensed =
          messages[0] === conversation[0] ? [] : conversation.slice(0, conversation.length - messages.length + 1);
        // If ten messages became a summary and the last three, `messages` has four, and
        // `condensed` is the first 10 - 4 + 1 = 7. The summary is stored with the id of the
        // seventh, the last one that it stands for. This needs a new first message whenever
        // `isCompacted` is true, as otherwise `condensed` would be empty and have no last id.
        if (chat && isCompacted) keepSummary(db, chatId, messages[0]!, condensed.at(-1)!.id);
        // `sent` is for the model alone. The stream below continues `messages`, so what is left
        // out here isn't lost from the chat.
        const sent = withoutFirstReadings(messages, window);
        // A summary counts as from elsewhere as soon as one of the messages that it stands for
        // does. For a chat that isn't saved here nothing does.
        const fromElsewhere = messages.filter((message) =>
          [message.id, ...condensedMessageIds(message)].some((id) => saved?.isFromElsewhere(id)),
        );
        const turnAudio = modelAcceptsAudioInput(chosen.id) ? (asked.turnAudio ?? []) : [];
        // If even this little is refused as too long, shortening can't help: the window isn't
        // corrected, and the user is told to choose another model.
        const isLittle = turnAudio.length === 0 && isHardlyAnything(sent);

        const answer = streamText({
          model: chosen.model,
          // Marked for the provider that keeps only what it is told to keep; the others do so by themselves.
          instructions: { role: "system", content: SYSTEM_PROMPT, providerOptions: KEEP_THIS },
          messages: await modelMessagesOf(sent, {
            clientContext: asked.clientContext,
            turnAudio,
            hasChangesFromElsewhere: condensedTurnsOf(fromElsewhere, takenBack).length > 0,
          }),
          tools: offeredTools(asked.messages),
          experimental_refineToolInput: TOOL_INPUT_REPAIRS,
          ...(chosen.effort && { reasoning: chosen.effort }),
          providerOptions: { openai: { promptCacheKey: chatId }, anthropic: KEEP_THIS.anthropic },
          maxRetries: 1,
          abortSignal: stopped,
          // Here the failure is only logged and learned from. The studio hears of it through the
          // other `onError`, that of the message stream.
          onError({ error }) {
            const { code } = describeModelFailure(error);
            console.warn("The model failed:", code);
            if (code === "CONTEXT_WINDOW_EXCEEDED" && !isLittle) windows.refuse(userId, chosen.id, sent);
          },
        });
        await pipeUIMessageStreamToResponse({
          response,
          keepAliveMs: KEEP_ALIVE_MS,
          headers: isCompacted ? { [CONTEXT_COMPACTED_HEADER]: "true" } : {},
          stream: toUIMessageStream({
            stream: answer.stream,
            tools: ALL_TOOLS,
            originalMessages: [...messages],
            generateMessageId: randomUUID,
            // Called for each part of the stream; only the first carries which model answers and
            // the tokens of the list that it was given.
            messageMetadata: ({ part }) =>
              part.type === "start"
                ? { agentModel: chosen.id, agentEffort: chosen.effort, condensedTokens: condensedTokensOf(messages) }
                : undefined,
            // An error travels through the stream as plain text, so code and message are packed
            // into JSON.
            onError: (error) => JSON.stringify(failureIn(messages, isLittle, error)),
            // Of its own wrong call the model has to hear what was wrong.
            redactToolErrors: false,
            // `whole` is the list given as `originalMessages` together with the answer.
            onEnd: ({ messages: whole }) => {
              // An answer that was given up may end when the studio has asked on already: its newer list counts.
              const present = saved?.isLatest() && findChat(db, userId, chatId);
              // Also ends here for a chat that the studio keeps itself, and for one that was
              // deleted during the answer.
              if (!present) return;
              // Puts the user's own words back in place of the summary. In the example above,
              // `whole` is the summary, three messages and a new answer; without its first and
              // after the seven condensed ones that makes 11 to save.
              kept.save(present, [...condensed, ...whole.slice(condensed.length > 0 ? 1 : 0)], sessionId);
              void giveTitle({ userId, sessionId }, chatId, chosen);
            },
          }).pipeThrough(failUselessEnds(asked.messages)),
        });
        return undefined;
      }),
    ),

    contractRoute(
      apiContracts.account.modelPresets,
      forUsers(async ({ userId }) => {
        const settings = readUserSettings(db, userId);
        const usable = models.usableProviders(userId, settings);
        const localModel = await models.localModelName();
        // A local model is enough without any provider's key, and the other way round.
        if (!localModel && usable.length === 0) throw notFound("A model");
        return describePresets(usable, settings, localModel);
      }),
    ),
  ];
}

/** What came before the newest message is condensed the next time, so the chat can go on. */
function failureIn(messages: readonly UIMessage[], isLittle: boolean, error: unknown) {
  // A prompt that is too long ends in one of three ways. If little was sent, the model is too
  // small. If more than one message besides summaries is there, the older ones can be condensed
  // next time. A single long message can't be helped by that, so it keeps the general description,
  // as does every other kind of failure.
  const failure = describeModelFailure(error);
  if (failure.code === "CONTEXT_WINDOW_EXCEEDED" && isLittle) return MODEL_TOO_SMALL;
  const isCondensable = messages.filter((message) => !isCompactionSummaryMessage(message)).length > 1;
  if (failure.code !== "CONTEXT_WINDOW_EXCEEDED" || !isCondensable) return failure;
  return { code: "MODEL_CHAT_TOO_LONG", error: "This chat was too long for the model. It is condensed when you go on" };
}

/**
 * Mostly one on the user's own machine: its server gives it little room, unless told otherwise. Or the provider takes little
 * in a minute of a new account.
 */
const MODEL_TOO_SMALL = {
  code: "MODEL_TOO_SMALL",
  error:
    "This model has too little room for the studio, even in a new chat. Choose another one, or give it more: 32,000 tokens of context on your own server, a higher limit at a provider.",
};

/** What another studio has asked since is no part of the question. */
const upTo = ({ id }: UIMessage, messages: readonly UIMessage[]): readonly UIMessage[] =>
  messages.slice(0, messages.findIndex((message) => message.id === id) + 1);

/**
 * Marks where a prompt may be cached. It is used twice, at the system prompt and for the call as a
 * whole.
 */
const KEEP_THIS = { anthropic: { cacheControl: { type: "ephemeral" } } };

/**
 * Gives a signal that aborts when the connection closes before the whole answer is out.
 */
function abortOnClose(response: ServerResponse): AbortSignal {
  const controller = new AbortController();
  response.on("close", () => {
    // "close" also follows an answer that was sent completely, and that one must not count as
    // given up.
    if (!response.writableFinished) controller.abort();
  });
  return controller.signal;
}
