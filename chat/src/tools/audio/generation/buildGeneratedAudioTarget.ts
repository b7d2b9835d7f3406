/*
 * Decides where a generated clip goes and completes the request with the project's tempo, meter
 * and key. The track is resolved first, then the request is parsed in full, because the length of
 * the clip follows from it, and the start and the room check follow from that length. Nothing is
 * changed in the project: the result only describes a clip, with an id made here. The tempo
 * reading is also used after the commit, to see whether the song has changed.
 */
import type { AudioClipGeneratedAudioTarget, GenerateAudioInput } from "@corvane/agent-contracts";
import { normalizeTimeSignature } from "@corvane/midi-shared";
import { findFreeClipStart } from "@corvane/page/project/edit";
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import {
  assertClipHasRoom,
  firstAvailableDisplayName,
  isAudioTrack,
  ProjectOpError,
  resolveTrackByName,
  secondsToAudioBeats,
  unwrapNameResolution,
} from "@corvane/project-ops";
import {
  type AudioTrackGenerationRequest,
  audioTrackGenerationRequestSchema,
  deriveLoopGenerationTiming,
  SOUND_GENERATION_REQUEST_VERSION,
  type SoundGenerationContext,
  soundGenerationContextSchema,
} from "@corvane/sound-catalog";
import { behindRoundedEnd } from "../../edit/arrangement/roundedEnds.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";

/** Where the sound will go, and what is asked for: all that can be refused is refused before a generation is paid for. */
export function buildGeneratedAudioTarget(
  { trackName, startBeat, clipName, request }: GenerateAudioInput,
  snapshot: AgentProjectSnapshot,
): { readonly target: AudioClipGeneratedAudioTarget; readonly request: AudioTrackGenerationRequest } {
  const state = buildToolProjectState(snapshot);
  const { entity: track } = unwrapNameResolution(resolveTrackByName(state.tracks, trackName));
  if (!isAudioTrack(track)) {
    const message = `Track "${trackName}" is a MIDI track; generated audio requires an audio track`;
    throw new ProjectOpError(message, "MUTATION_FAILED");
  }
  const generationContext = generationContextFromProject(snapshot);
  // The version and the context come after the spread, so they win over fields of the same name in
  // the request.
  const fullRequest = audioTrackGenerationRequestSchema.parse({
    ...request,
    version: SOUND_GENERATION_REQUEST_VERSION,
    generationContext,
  });

  const existingClips = state.clips.filter(({ trackId }) => trackId === track.id);
  const clipId = crypto.randomUUID();
  const lengthBeats = secondsToAudioBeats(requestedSeconds(fullRequest), state.project.tempo);
  const { arrangementCursor: cursor } = snapshot;
  // The cursor counts only if it is on this very track; otherwise the search begins at beat 0.
  const preferredStartBeat = cursor?.trackId === track.id ? cursor.beat : 0;
  // Zero for a sample, which tells findStart to leave out the rounding to bars.
  const barBeats = fullRequest.kind === "loop" ? loopTiming(fullRequest).quarterNoteBeatsPerBar : 0;
  // A start that was given is not searched for: it is only adjusted by behindRoundedEnd and then
  // has to pass the room check below. Without one, the first free place is taken.
  const start =
    startBeat === undefined
      ? findStart({ preferredStartBeat, lengthBeats, existingClips }, barBeats)
      : behindRoundedEnd(startBeat, existingClips, state.project.tempo);
  assertClipHasRoom(state, { id: clipId, trackId: track.id, startBeat: start, lengthBeats });
  // Names have to differ only from those of other clips on the same track.
  const name = firstAvailableDisplayName(
    clipName ?? (request.kind === "loop" ? "Generated Loop" : "Generated Sample"),
    existingClips.map((clip) => clip.name),
  );
  return {
    target: { kind: "audioClip", trackId: track.id, clipId, clipName: name, startBeat: start },
    request: fullRequest,
  };
}

/** A recording ends anywhere. A loop that has to go behind it waits for the next bar, or it would be out of time. */
function findStart(place: Parameters<typeof findFreeClipStart>[0], barBeats: number): number {
  const start = findFreeClipStart(place);
  // A preferred beat that is free is kept even inside a bar, so a loop at a cursor on beat 5 stays
  // there.
  if (!barBeats || start === place.preferredStartBeat) return start;
  // With bars of 4 beats, a free start at 9.5 gives 2.375 bars and moves to beat 12. The small
  // deduction keeps rounding noise from costing a whole bar: 8.002 rounds to bar 8, which is not
  // later, so the start stays.
  const bar = Math.ceil(start / barBeats - 1e-3) * barBeats;
  // The later bar may be taken or too short in turn, so the search begins again from there. It
  // ends because each retry starts further on.
  return bar > start ? findStart({ ...place, preferredStartBeat: bar }, barBeats) : start;
}

/** As long as the clip will be: a loop is cut to whole frames, but never made longer than its bars. */
function requestedSeconds(request: AudioTrackGenerationRequest): number {
  if (request.kind === "sample") return request.durationSeconds;
  const { quarterNoteBeatsPerBar, durationSeconds } = loopTiming(request);
  // Four bars of 4 beats at 120 BPM are 16 * 60 / 120 = 8 seconds. A derived duration just above
  // that is held to 8, so the loop does not seem to need room beyond its bars.
  return Math.min(durationSeconds, (request.bars * quarterNoteBeatsPerBar * 60) / request.generationContext.tempoBpm);
}

const loopTiming = ({ bars, generationContext: context }: Extract<AudioTrackGenerationRequest, { kind: "loop" }>) =>
  deriveLoopGenerationTiming({ bars, context });

const MAX_TEMPO_BPM = 999;
const METER = /^(\d{1,2})\/(1|2|4|8|16|32)$/;

export function generationContextFromProject({
  activeCompositionSettings: settings,
}: Pick<AgentProjectSnapshot, "activeCompositionSettings">): SoundGenerationContext {
  // A missing tempo becomes 0, which fails the range check below and ends as 120, as does one
  // above 999.
  const tempo = settings?.tempo ?? 0;
  // A meter that does not match, such as "3/5", gives null, and both numbers fall back to 4.
  const meter = METER.exec(normalizeTimeSignature(settings?.timeSignature));
  // The scale is used only together with a key; a scale alone is dropped.
  const [key, scale] = [settings?.selectedKey, settings?.selectedScale].map(chosen);
  return soundGenerationContextSchema.parse({
    tempoBpm: tempo > 0 && tempo <= MAX_TEMPO_BPM ? tempo : 120,
    meter: { numerator: Number(meter?.[1] ?? 4), denominator: Number(meter?.[2] ?? 4) },
    ...(key && { key: scale ? `${key} ${scale}` : key }),
  });
}

const chosen = (name: string | null | undefined): string | undefined => {
  // Blank text and "any" in upper or lower case count as no choice.
  const text = name?.trim();
  return text && text.toLowerCase() !== "any" ? text : undefined;
};
