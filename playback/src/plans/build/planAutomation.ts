import type { PlaybackAutomationLane, PlaybackPlanTrack } from "@corvane/agent";
import { effectKindFromInstanceId, lookupParamSpec } from "@corvane/sound-catalog";
import type { PlaybackAutomationLaneRecord, PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";

/** The lanes that move something in the plan. */
export function planAutomationLanes(
  { automationLanes }: Pick<PlaybackProjectSnapshot, "automationLanes">,
  tracks: readonly PlaybackPlanTrack[],
): PlaybackAutomationLane[] {
  const byId = new Map(tracks.map((track) => [track.trackId, track]));
  return automationLanes
    .filter(isAutomating)
    .filter((lane) =>
      lane.trackId === null ? lane.target.kind === "master" : isOnTrack(lane.target, byId.get(lane.trackId)),
    )
    .map((lane) => planLane(lane));
}

const isAutomating = ({ enabled, points }: PlaybackAutomationLaneRecord): boolean => enabled && points.length > 0;

/** The tracks of which automation turns the "Dynamics". */
export const tracksWithAutomatedDynamics = ({
  automationLanes,
}: Pick<PlaybackProjectSnapshot, "automationLanes">): ReadonlySet<string | null> =>
  new Set(
    automationLanes
      .filter(isAutomating)
      .filter(({ target }) => target.kind === "instrument" && target.param === "dynamics")
      .map(({ trackId }) => trackId),
  );

const planLane = rememberPerOwner(
  ({ laneId, trackId, target, points }: PlaybackAutomationLaneRecord): PlaybackAutomationLane => ({
    ...{ laneId, trackId, target, enabled: true },
    points: points.toSorted((one, other) => one.timeBeats - other.timeBeats),
  }),
);

function isOnTrack(target: PlaybackAutomationLaneRecord["target"], track: PlaybackPlanTrack | undefined): boolean {
  if (!track) return false;
  const { effects, instrument } = track;
  switch (target.kind) {
    case "track":
      return true;
    // An old lane names an effect by its slot, where another one may stand by now.
    case "effect": {
      const effect = effects[target.slot];
      return effect != null && lookupParamSpec(target, { effectKind: effect.kind }) !== undefined;
    }
    case "effectInstance": {
      const kind = effectKindFromInstanceId(target.effectInstanceId);
      return effects.some((effect) => effect && effect.kind === kind) && lookupParamSpec(target) !== undefined;
    }
    // What belonged to the instrument that the track had before must not keep the song from playing.
    case "instrument":
    case "midi":
      return instrument.kind !== "audio" && lookupParamSpec(target, { deviceKind: instrument.kind }) !== undefined;
    case "master":
      return false;
  }
}
