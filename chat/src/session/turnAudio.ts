/*
 * Turns the audio attachments of messages into entries that a turn's request can carry. Sources
 * read from message parts are planned together with those the turn already has, and the new ones
 * are prepared in parallel, each under a time limit. Each copy is then encoded, checked against
 * the schema and weighed against the budget. The answer is a new listening, which can be passed in
 * again as `current`, plus a failure for each planned sound that didn't make it.
 */
import type { ChatAttachmentListeningCopy, ChatAttachmentTarget } from "@corvane/agent";
import {
  base64DecodedByteLength,
  CHAT_ATTACHMENT_MAX_PER_MESSAGE,
  CHAT_TURN_AUDIO_MAX_BYTES,
  CHAT_TURN_AUDIO_MAX_SECONDS,
  CHAT_TURN_AUDIO_MEDIA_TYPE,
  type ChatTurnAudioEntry,
  type ChatTurnAudioSource,
  chatAttachmentDataOfPart,
  chatTurnAudioEntrySchema,
  planChatTurnAudio,
} from "@corvane/agent-contracts";
import { encodeBase64 } from "@corvane/sound-catalog";

export const TURN_AUDIO_PREPARE_TIMEOUT_MS = 45_000;

/** The sound that the model listens to in one turn. */
export interface TurnListening {
  /**
   * Also holds the sources that failed, so it can be longer than `entries`.
   */
  readonly sources: readonly ChatTurnAudioSource[];
  readonly entries: readonly ChatTurnAudioEntry[];
}

export const EMPTY_TURN_LISTENING: TurnListening = Object.freeze({ sources: [], entries: [] });

type PreparedListening =
  | { readonly ok: true; readonly listening: ChatAttachmentListeningCopy }
  | { readonly ok: false; readonly reason?: string };

export type PrepareListening = (
  attachment: ChatAttachmentTarget,
  options: { readonly maxSeconds: number },
) => Promise<PreparedListening>;

interface TurnListeningRequest extends Pick<ChatAttachmentTarget, "projectId" | "chatId"> {
  readonly prepare: PrepareListening;
  readonly timeoutMs?: number;
}

interface TurnListeningFailure {
  readonly attachmentId: string;
  readonly reason: string;
}

/** Adds a message's sounds to the turn's, as far as its budget goes. What can't be heard is told, and holds nothing up. */
export async function prepareTurnAudioListening(
  current: TurnListening,
  added: readonly ChatTurnAudioSource[],
  { projectId, chatId, prepare, timeoutMs = TURN_AUDIO_PREPARE_TIMEOUT_MS }: TurnListeningRequest,
): Promise<{ readonly listening: TurnListening; readonly failures: readonly TurnListeningFailure[] }> {
  const known = new Set(current.sources.map(({ attachmentId }) => attachmentId));
  const sources = [...current.sources, ...added.filter(({ attachmentId }) => !known.has(attachmentId))];
  // The plan is asked for all sources, so that the earlier ones are taken into account. Known ones
  // are dropped afterwards, including those that failed before: they aren't tried again.
  const planned = planChatTurnAudio(sources).filter(({ attachmentId }) => !known.has(attachmentId));
  // No promise in here rejects, since withPrepareTimeout turns errors into answers. One bad file
  // therefore can't discard the others, and the results keep the order of `planned`.
  const prepared = await Promise.all(
    planned.map(({ attachmentId, maxSeconds }) =>
      withPrepareTimeout(() => prepare({ projectId, chatId, attachmentId }, { maxSeconds }), timeoutMs),
    ),
  );

  const entries = [...current.entries];
  const failures: TurnListeningFailure[] = [];
  // Entries are admitted in plan order. With 50 seconds left, a 60-second entry fails as
  // over_budget, and a 40-second one after it still goes in.
  planned.forEach(({ attachmentId }, index) => {
    const result = prepared[index]!;
    const entry = result.ok ? turnAudioEntry(attachmentId, result.listening) : undefined;
    if (!result.ok) failures.push({ attachmentId, reason: result.reason || "unavailable" });
    else if (!entry) failures.push({ attachmentId, reason: "invalid" });
    else if (!fitsTurnBudget([...entries, entry])) failures.push({ attachmentId, reason: "over_budget" });
    else entries.push(entry);
  });
  return { listening: { sources, entries }, failures };
}

export function withPrepareTimeout(
  prepare: () => Promise<PreparedListening>,
  timeoutMs: number,
): Promise<PreparedListening> {
  // The first call of `resolve` wins. After a timeout the preparation runs on, but its late result
  // is ignored.
  const { promise, resolve } = Promise.withResolvers<PreparedListening>();
  const timer = setTimeout(() => resolve({ ok: false, reason: "timeout" }), timeoutMs);
  // Promise.try also turns a synchronous throw of `prepare` into a rejection, which ends as
  // "unavailable".
  Promise.try(prepare)
    .then(resolve, () => resolve({ ok: false, reason: "unavailable" }))
    .finally(() => clearTimeout(timer));
  return promise;
}

function turnAudioEntry(attachmentId: string, copy: ChatAttachmentListeningCopy): ChatTurnAudioEntry | undefined {
  const { bytes, sentSeconds, totalSeconds } = copy;
  // `data` is undefined when the schema refuses the entry, which the caller reports as "invalid".
  return chatTurnAudioEntrySchema.safeParse({
    attachmentId,
    mediaType: CHAT_TURN_AUDIO_MEDIA_TYPE,
    data: encodeBase64(bytes),
    sentSeconds,
    totalSeconds,
  }).data;
}

/** The service refuses the whole request over one entry too many. */
function fitsTurnBudget(entries: readonly ChatTurnAudioEntry[]): boolean {
  // Counts decoded bytes, not text length: four base64 characters stand for at most three bytes.
  const bytes = entries.reduce((sum, { data }) => sum + base64DecodedByteLength(data), 0);
  const seconds = entries.reduce((sum, { sentSeconds }) => sum + sentSeconds, 0);
  return (
    entries.length <= CHAT_ATTACHMENT_MAX_PER_MESSAGE &&
    bytes <= CHAT_TURN_AUDIO_MAX_BYTES &&
    seconds <= CHAT_TURN_AUDIO_MAX_SECONDS
  );
}

export const audioAttachmentSources = (parts: readonly unknown[]): ChatTurnAudioSource[] =>
  parts.flatMap((part) => {
    const data = chatAttachmentDataOfPart(part);
    return data?.kind === "audio" ? [{ attachmentId: data.attachmentId, seconds: data.summary.durationSeconds }] : [];
  });
