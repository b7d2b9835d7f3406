/*
 * Builds one big snapshot that is the same on every call, since ids, names and places are all
 * worked out from indexes. Tracks are made first; each then gets its clips, and `isAudio` is asked
 * in both steps so that a track and its clips agree in kind.
 */
import { type EngineProjectSnapshot, entityVersion } from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH, normalizeTrackEffects } from "@corvane/sound-catalog";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "./projects.ts";

const TRACKS = 100;
const CLIPS_PER_TRACK = 20;
const NOTES = Array.from({ length: 16 }, (_, step) => `@${1 + (step >> 2)}:${1 + (step % 4)} C4 90 → 0.5`).join("\n");

/** A large song: 100 tracks, every fourth of them audio, and 2,000 clips. */
export function largeProject(): EngineProjectSnapshot {
  const tracks = Array.from({ length: TRACKS }, (_, index) =>
    testTrack({
      id: testId(1000 + index),
      name: `Track ${index + 1}`,
      orderIndex: index,
      effects: normalizeTrackEffects({}),
      ...(isAudio(index)
        ? { trackKind: "audio" }
        : { deviceKind: "synth", presetId: "preset", instrumentSource: { synthPatch: DEFAULT_SYNTH_PATCH } }),
    }),
  );
  const clips = tracks.flatMap((track, index) =>
    Array.from({ length: CLIPS_PER_TRACK }, (_, place) => {
      // Place 5 on the track with index 3 gives 10,065. Clip numbers run from 10,000 to 11,999,
      // clear of the track numbers 1000 to 1099.
      const number = 10_000 + index * CLIPS_PER_TRACK + place;
      return testClip({
        id: testId(number),
        trackId: track.id,
        name: `Clip ${place + 1}`,
        version: entityVersion(3),
        startBeat: place * 16,
        ...(isAudio(index) ? audioContent(number) : { ravoscript: NOTES, lengthBeats: 16 }),
      });
    }),
  );
  return testSnapshot({ tracks, clips });
}

const isAudio = (trackIndex: number) => trackIndex % 4 === 0;

/**
 * Eight beats last these 4 seconds at the snapshot's tempo of 120. Each clip gets an asset id of
 * its own.
 */
function audioContent(number: number) {
  return {
    lengthBeats: 8,
    asset: testAsset(number, { mediaType: "audio/wav", durationSeconds: 4, channels: 2, sampleRate: 48_000 }),
    audioState: {
      version: 1,
      sourceStartSeconds: 0,
      sourceDurationSeconds: 4,
      gainDb: 0,
      reversed: false,
      fadeInSeconds: 0,
      fadeOutSeconds: 0,
    } as const,
  };
}
