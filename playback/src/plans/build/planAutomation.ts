import type { PlaybackAutomationLane, PlaybackPlanTrack } from "@corvane/agent";
import { effectKindFromInstanceId, lookupParamSpec, type ParamSpec } from "@corvane/sound-catalog";
import type { PlaybackAutomationLaneRecord, PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";

/** The lanes that move something in the plan. */
export function planAutomationLanes(
  { automationLanes }: Pick<PlaybackProjectSnapshot, "automationLanes">,
  tracks: readonly PlaybackPlanTrack[],
): PlaybackAutomationLane[] {
  const byId = new Map(tracks.map((track) => [track.trackId, track]));
  return automationLanes.filter(isAutomating).flatMap((lane) => {
    const spec = lane.trackId === null ? specOfMaster(lane.target) : specOnTrack(lane.target, byId.get(lane.trackId));
    return spec ? planLane(lane, spec) : [];
  });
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

/** Its values may have been drawn for an effect with another range, which stood in the same slot. */
const planLane = rememberPerOwner(
  (
    { laneId, trackId, target, points }: PlaybackAutomationLaneRecord,
    { min, max }: ParamSpec,
  ): PlaybackAutomationLane => ({
    laneId,
    trackId,
    target,
    enabled: true,
    points: points
      .toSorted((one, other) => one.timeBeats - other.timeBeats)
      .map((point) => ({ ...point, value: Math.min(max, Math.max(min, point.value)) })),
  }),
);

const specOfMaster = (target: PlaybackAutomationLaneRecord["target"]): ParamSpec | undefined =>
  target.kind === "master" ? lookupParamSpec(target) : undefined;

/** Nothing for what the track doesn't have. */
function specOnTrack(
  target: PlaybackAutomationLaneRecord["target"],
  track: PlaybackPlanTrack | undefined,
): ParamSpec | undefined {
  if (!track) return undefined;
  const { effects, instrument } = track;
  switch (target.kind) {
    case "track":
      return lookupParamSpec(target);
    // An old lane names an effect by its slot, where another one may stand by now.
    case "effect": {
      const effect = effects[target.slot];
      return effect ? lookupParamSpec(target, { effectKind: effect.kind }) : undefined;
    }
    case "effectInstance": {
      const kind = effectKindFromInstanceId(target.effectInstanceId);
      return effects.some((effect) => effect && effect.kind === kind) ? lookupParamSpec(target) : undefined;
    }
    // What belonged to the instrument that the track had before must not keep the song from playing.
    case "instrument":
    case "midi":
      return instrument.kind === "audio" ? undefined : lookupParamSpec(target, { deviceKind: instrument.kind });
    case "master":
      return undefined;
  }
}
