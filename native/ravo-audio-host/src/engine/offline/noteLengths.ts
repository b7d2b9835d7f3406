import type { PlannedSound } from "../plan/plannedNotes.ts";
import type { PlannedTrack } from "../plan/preparePlan.ts";
import type { OfflineJob } from "./offlineRun.ts";

/** The release of notes that bring none. */
const USUAL_RELEASE_MS = 1000;
/** The longest release that there is, for notes whose release is automated or modulated. */
const LONGEST_RELEASE_MS = 10_000;

/** How many frames each of a track's notes may take with its release. */
export function noteLengths(track: PlannedTrack, job: OfflineJob): Float64Array {
  const { starts, ends, sounds, palette } = track.notes;
  const isMoved = movesRelease(track, job);
  const releases = palette.map((sound) => {
    return ((isMoved ? LONGEST_RELEASE_MS : releaseMs(sound, track)) / 1000) * job.config.sampleRate;
  });
  return ends.map((end, index) => end - starts[index] + releases[sounds[index]]);
}

function releaseMs(sound: PlannedSound, { instrument }: PlannedTrack): number {
  if (sound.kind === "sampler") return sound.layer.envelope?.releaseMs ?? USUAL_RELEASE_MS;
  return (instrument.kind === "synth" && instrument.patch.ampEnvelope?.releaseMs) || USUAL_RELEASE_MS;
}

function movesRelease({ id, automation, instrument }: PlannedTrack, { commands }: OfflineJob): boolean {
  return (
    automation.some(({ target }) => target.kind === "instrument" && target.param.includes("release")) ||
    (instrument.kind === "synth" && instrument.patch.modMatrix?.some(({ target }) => target === "ampRelease")) ||
    commands.some((command) => {
      return command.type === "set_param" && command.target.trackId === id && command.target.param === "release";
    })
  );
}
