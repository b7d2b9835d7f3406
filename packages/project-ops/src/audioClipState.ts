import { z } from "zod";
import { uuidSchema } from "./identifiers.ts";

export const AUDIO_CLIP_STATE_VERSION = 1;
export const AUDIO_CLIP_GAIN_MIN_DB = -60;
export const AUDIO_CLIP_GAIN_MAX_DB = 24;

/** The shortest stretch, and how far rounding may carry a window or a crossfade past its limit. */
export const AUDIO_CLIP_TIME_EPSILON_SECONDS = 1e-6;
/** Clips this close to each other touch; a length that differs by less is the same. */
export const AUDIO_CLIP_BEAT_EPSILON = 1e-6;
/** The shortest piece that is kept when a span of a track is cleared. */
export const MIN_AUDIO_CLIP_LENGTH_BEATS = 1 / 128;
/** Stands in for a project tempo that is missing or can't be one. */
export const DEFAULT_AUDIO_PROJECT_TEMPO = 120;

const seconds = z.number().nonnegative();
const durationSeconds = z.number().positive();

/** Which stretch of its asset an audio clip plays, and how. Times are in seconds, whatever the project's tempo. */
export const audioClipStateV1Schema = z
  .strictObject({
    version: z.literal(AUDIO_CLIP_STATE_VERSION),
    sourceStartSeconds: seconds,
    sourceDurationSeconds: durationSeconds,
    gainDb: z.number().min(AUDIO_CLIP_GAIN_MIN_DB).max(AUDIO_CLIP_GAIN_MAX_DB),
    reversed: z.boolean(),
    fadeInSeconds: seconds,
    fadeOutSeconds: seconds,
    /** Into the clip that follows directly on the same track. */
    crossfadeToNext: z.strictObject({ nextClipId: uuidSchema, durationSeconds }).optional(),
  })
  .superRefine((state, context) => {
    for (const fade of ["fadeInSeconds", "fadeOutSeconds"] as const) {
      if (!exceedsSourceWindow(state[fade], state)) continue;
      context.addIssue({ code: "custom", path: [fade], message: `${fade} must not exceed sourceDurationSeconds` });
    }
  });

type ParsedState = z.infer<typeof audioClipStateV1Schema>;
export type AudioClipStateV1 = Readonly<Omit<ParsedState, "crossfadeToNext">> & {
  readonly crossfadeToNext?: Readonly<NonNullable<ParsedState["crossfadeToNext"]>>;
};

/** The asset's second at which the heard stretch ends. */
export function sourceWindowEnd(state: Pick<AudioClipStateV1, "sourceStartSeconds" | "sourceDurationSeconds">): number {
  return state.sourceStartSeconds + state.sourceDurationSeconds;
}

export function exceedsSourceWindow(seconds: number, state: Pick<AudioClipStateV1, "sourceDurationSeconds">): boolean {
  return seconds > state.sourceDurationSeconds;
}

/** Who makes a sound shorter may not know of a long fade that others have given it. */
export function withFittingFades(state: AudioClipStateV1): AudioClipStateV1 {
  const { sourceDurationSeconds, fadeInSeconds, fadeOutSeconds } = state;
  return {
    ...state,
    fadeInSeconds: Math.min(fadeInSeconds, sourceDurationSeconds),
    fadeOutSeconds: Math.min(fadeOutSeconds, sourceDurationSeconds),
  };
}

/** For a copy of a clip, which has no partner to fade into. */
export function cloneAudioStateWithoutCrossfade(
  state: AudioClipStateV1 | null | undefined,
): AudioClipStateV1 | undefined {
  if (!state) return undefined;
  const { crossfadeToNext, ...rest } = state;
  return rest;
}
