/*
 * Works in rounds: each takes clips of one track that don't overlap, and tries to create a track
 * beside theirs with these clips on it. Clips that overlap one another are left for a later round
 * and so get a further track.
 */
import { cloneAudioStateWithoutCrossfade } from "../audioClipState.ts";
import type { ClipRecord } from "../records.ts";
import { findTrack } from "../workingSnapshot.ts";
import { buildClipRestoreOps } from "./clipRestoreOps.ts";
import { freeName } from "./freeNames.ts";
import { clipsCollide } from "./freeSlots.ts";
import { buildTrackBesideOps } from "./trackCreateOps.ts";
import { attemptOperations, type Trial } from "./trial.ts";

/**
 * Puts clips whose place others have taken on new tracks that sound like theirs, each below its own. Gives the ids of those
 * that are there.
 */
export function placeOnNewTracks(trial: Trial, clips: readonly ClipRecord[]): string[] {
  const placedIds: string[] = [];
  for (let waiting = clips; waiting.length > 0; ) {
    const together: ClipRecord[] = [];
    const { trackId } = waiting[0]!;
    for (const clip of waiting) {
      // Of clips at 0, 2 and 4, each four beats long, the first and third go together and the
      // second waits. The first one waiting always fits, so every round makes the list shorter.
      if (clip.trackId === trackId && !together.some((other) => clipsCollide(clip, other))) together.push(clip);
    }
    waiting = waiting.filter((clip) => !together.includes(clip));
    const own = findTrack(trial.snapshot, trackId);
    // These clips have already left the waiting list, so skipping them can't repeat the round;
    // their ids are missing from the result.
    if (!own) continue;
    const id = crypto.randomUUID();
    const name = freeName({ id, name: own.name }, trial.snapshot.tracks);
    const track = buildTrackBesideOps(own, { id, name }, trial.snapshot);
    const creations = together.map((clip) => {
      const audioState = cloneAudioStateWithoutCrossfade(clip.audioState);
      return buildClipRestoreOps({ ...clip, trackId: id, audioState }, undefined).ops;
    });
    // Track and clips go in one attempt, as the clips name the new track's id.
    const refusal = attemptOperations(trial, [...track, ...creations.flat()]);
    if (!refusal) placedIds.push(...together.map((clip) => clip.id));
  }
  return placedIds;
}
