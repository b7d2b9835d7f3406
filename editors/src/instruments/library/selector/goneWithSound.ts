import { getAppView } from "@corvane/page/appState";

interface OwnedBySound {
  /** The user's own: those on a drum kit's pads, or the one that a sampler plays. */
  readonly samples: number;
  readonly automationLanes: number;
}

/**
 * What a track can lose with its sound, without getting it back when the same sound is chosen again. Null for a track that
 * is gone itself, also with its project.
 */
export function countOwnedBySound(trackId: string): OwnedBySound | null {
  const { entities, lists } = getAppView();
  const track = entities.tracks.get(trackId);
  if (!track) return null;
  const { drumPads = {}, samplerSample } = track.instrumentSource ?? {};
  return {
    samples: Object.keys(drumPads).length + (samplerSample ? 1 : 0),
    automationLanes: lists.automationLanesByTrack.get(trackId)?.length ?? 0,
  };
}

/** For the user. Null when nothing is gone. */
export function goneWithSoundText(before: OwnedBySound | null, after: OwnedBySound | null): string | null {
  if (!before || !after) return null;
  const samples = before.samples - after.samples;
  const lanes = before.automationLanes - after.automationLanes;
  const gone = [
    samples > 0 && (samples === 1 ? "your sample" : `your ${samples} samples`),
    lanes > 0 && (lanes === 1 ? "the automation of one control" : `the automation of ${lanes} controls`),
  ].filter(Boolean);
  return gone.length > 0 ? `With the former sound went ${gone.join(" and ")}. Undo brings it back.` : null;
}
