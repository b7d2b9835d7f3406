/*
 * Defines the audio entries a chat turn may carry and plans how long each clip may be. The plan
 * works on durations alone, before there is any data; the schema checks the encoded entries
 * against the same limit of seconds and also against the limit of bytes. Both handle each
 * attachment id once per turn, but the plan skips a repeat while the schema reports it.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";

import { CHAT_ATTACHMENT_MAX_PER_MESSAGE, uuidText } from "./chatAttachment.ts";
import { listOf } from "./listOf.ts";

// The sound that a chat turn carries, for models that can listen: short MP3 copies within a fixed budget.

export const CHAT_TURN_AUDIO_MEDIA_TYPE = "audio/mpeg";
export const CHAT_TURN_AUDIO_MAX_SECONDS = 600;
export const CHAT_TURN_AUDIO_MAX_BYTES = 6 * 1024 * 1024;
/** A clip cut shorter than this tells the model too little to be worth its place. */
export const CHAT_TURN_AUDIO_MIN_PARTIAL_SECONDS = 5;
/**
 * Checks the alphabet and allows at most two padding signs at the end. It can't tell whether the
 * length is right, so the entry schema tests that separately.
 */
export const BASE64_PATTERN = /^[A-Za-z0-9+/]*={0,2}$/;

/**
 * The byte limit is turned into a text length, as 3 bytes take 4 characters: 6291456 bytes come to
 * 8388608 characters. This holds for one entry; the sum over the turn is checked in
 * chatTurnAudioSchema.
 */
export const chatTurnAudioEntrySchema = z.strictObject({
  attachmentId: uuidText,
  mediaType: z.literal(CHAT_TURN_AUDIO_MEDIA_TYPE),
  data: z
    .string()
    .check(...textLength(4, Math.ceil(CHAT_TURN_AUDIO_MAX_BYTES / 3) * 4))
    .regex(BASE64_PATTERN)
    .refine((data) => data.length % 4 === 0, "Base64 length must be a multiple of 4"),
  sentSeconds: z.number().positive().max(CHAT_TURN_AUDIO_MAX_SECONDS),
  totalSeconds: z.number().positive(),
});

export const chatTurnAudioSchema = listOf(chatTurnAudioEntrySchema, 0, CHAT_ATTACHMENT_MAX_PER_MESSAGE).superRefine(
  (entries, context) => {
    const seen = new Set<string>();
    let bytes = 0;
    let seconds = 0;
    for (const { attachmentId, data, sentSeconds } of entries) {
      // A repeat is reported and still counted in both sums, so one turn can raise several issues
      // at once.
      if (seen.has(attachmentId)) context.addIssue(`Duplicate attachment ${attachmentId}`);
      seen.add(attachmentId);
      bytes += base64DecodedByteLength(data);
      seconds += sentSeconds;
    }
    if (bytes > CHAT_TURN_AUDIO_MAX_BYTES) context.addIssue("Turn audio is larger than the per-turn limit");
    if (seconds > CHAT_TURN_AUDIO_MAX_SECONDS) context.addIssue("Turn audio is longer than the per-turn limit");
  },
);

export type ChatTurnAudioEntry = z.infer<typeof chatTurnAudioEntrySchema>;

/**
 * Works out the size without decoding, so the length must be a multiple of 4. For AAA= that is 4 /
 * 4 * 3 - 1 = 2 bytes.
 */
export function base64DecodedByteLength(base64: string): number {
  const padding = base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0;
  return (base64.length / 4) * 3 - padding;
}

export interface ChatTurnAudioSource {
  attachmentId: string;
  seconds: number;
}

interface ChatTurnAudioClip {
  attachmentId: string;
  maxSeconds: number;
}

/** Shares the turn's seconds out in the given order, so that earlier attachments keep theirs when more are added. */
export function planChatTurnAudio(sources: readonly ChatTurnAudioSource[]): ChatTurnAudioClip[] {
  const plan: ChatTurnAudioClip[] = [];
  const seen = new Set<string>();
  let budget = CHAT_TURN_AUDIO_MAX_SECONDS;
  for (const { attachmentId, seconds } of sources) {
    if (plan.length === CHAT_ATTACHMENT_MAX_PER_MESSAGE) break;
    if (seen.has(attachmentId)) continue;
    // Marked before the duration is looked at, so an id whose first source was unusable isn't
    // tried again.
    seen.add(attachmentId);
    // NaN would slip through the comparisons below and end up in the plan, and an infinite
    // duration would be cut to the whole budget left.
    if (!Number.isFinite(seconds)) continue;
    const maxSeconds = Math.min(seconds, budget);
    // The minimum applies only to a clip that was cut: a whole one of 3 seconds is kept.
    const isCutTooShort = maxSeconds < seconds && maxSeconds < CHAT_TURN_AUDIO_MIN_PARTIAL_SECONDS;
    // Goes on instead of stopping, because a shorter attachment further on may still fit in what
    // is left.
    if (maxSeconds <= 0 || isCutTooShort) continue;
    plan.push({ attachmentId, maxSeconds });
    budget -= maxSeconds;
  }
  return plan;
}
