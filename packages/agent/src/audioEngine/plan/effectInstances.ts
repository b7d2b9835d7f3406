import { effectKindFromInstanceId } from "@corvane/sound-catalog";
import type { PlaybackAutomationTarget, PlaybackPlan, PlaybackPlanTrack } from "./playbackPlan.ts";

/**
 * The host knows effects by their slot only. Lanes that name one by its instance get the slot it stands in; a plan
 * without such lanes comes back as it is. Two lanes may then meet on one parameter, so check the result again.
 */
export function resolveEffectInstanceAutomationLanes(plan: PlaybackPlan): PlaybackPlan {
  const { automationLanes } = plan;
  if (!automationLanes?.some(({ target }) => target.kind === "effectInstance")) return plan;
  const tracks = new Map(plan.tracks.map((track) => [track.trackId, track]));
  return {
    ...plan,
    automationLanes: automationLanes.map((lane) => ({
      ...lane,
      target: withEffectSlot(lane.target, tracks),
      points: [...lane.points],
    })),
  };
}

function withEffectSlot(
  target: PlaybackAutomationTarget,
  tracks: ReadonlyMap<string, PlaybackPlanTrack>,
): PlaybackAutomationTarget {
  if (target.kind !== "effectInstance") return target;
  const { trackId, effectInstanceId, param } = target;
  const track = tracks.get(trackId);
  if (!track) throw new Error(`Unknown trackId ${trackId} for effectInstance automation`);
  const kind = effectKindFromInstanceId(effectInstanceId);
  if (!kind) throw new Error(`Unknown effectInstanceId ${effectInstanceId}`);
  const slot = track.effects.findIndex((effect) => effect?.kind === kind);
  if (slot < 0) throw new Error(`effectInstance ${effectInstanceId} is not installed on track ${trackId}`);
  return { kind: "effect", trackId, slot, param };
}
