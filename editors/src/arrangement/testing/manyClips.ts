/*
 * Builds a large project snapshot by repeating a small song's tracks and clips: 100 tracks of 50
 * clips, 5000 in all, end to end over 400 beats. Only ids, names, places and lengths are made
 * anew; the rest comes from the models.
 */
import { type EngineProjectSnapshot, entityVersion } from "@corvane/project-ops";
import { songProject } from "../../pianoRoll/testing/song.ts";

const [TRACKS, CLIPS_PER_TRACK, CLIP_BEATS] = [100, 50, 8];

/** A song that goes on and on: every fourth track has sounds, the others notes. */
export function manyClipsProject(): EngineProjectSnapshot {
  const song = songProject(id(1));
  const tracks = Array.from({ length: TRACKS }, (_, index) => {
    const model = song.tracks[index % song.tracks.length]!;
    return { ...model, id: id(1000 + index), name: `${model.name} ${index + 1}`, orderIndex: index };
  });
  const clips = tracks.flatMap((track, index) => {
    // The model's id, not the new track's: the song's clips still refer to the former.
    const trackId = song.tracks[index % song.tracks.length]!.id;
    const models = song.clips.filter((clip) => clip.trackId === trackId);
    return Array.from({ length: CLIPS_PER_TRACK }, (_, place) => {
      // Goes round the model track's clips, so that track must have at least one.
      const model = models[place % models.length]!;
      const startBeat = place * CLIP_BEATS;
      const { audioState } = model;
      return {
        ...model,
        id: id(10_000 + index * CLIPS_PER_TRACK + place),
        trackId: track.id,
        version: entityVersion(1),
        startBeat,
        lengthBeats: CLIP_BEATS,
        ...(audioState && { audioState: { ...audioState, sourceDurationSeconds: CLIP_BEATS / 2 } }),
      };
    });
  });
  return { ...song, tracks, clips };
}

/**
 * Tracks take 1000 to 1099 and clips 10000 to 14999, so no two share an id.
 */
const id = (number: number): string => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
