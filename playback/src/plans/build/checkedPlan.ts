/*
 * Checks a plan in two parts: the event lanes of each track, whose result is remembered, and the
 * frame around them, with the lanes emptied. The sizes of both are added up for the payload limit.
 */
import {
  assertPlaybackPlanPayloadFits,
  describeEventLaneError,
  type PlaybackEventLane,
  type PlaybackPlan,
  resolveEffectInstanceAutomationLanes,
  utf8ByteLength,
  validatePlaybackPlanContent,
  validatePlaybackPlanVoiceDensity,
} from "@corvane/agent";
import { packedLanes } from "../../host/client/packedPlan.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";

/** Fails for a plan that the host would refuse. What a track plays is read only once, for as long as it stays the same. */
export async function checkedPlan(plan: PlaybackPlan, pause: () => Promise<void>): Promise<PlaybackPlan> {
  let bytes = 0;
  for (const { trackId, eventLanes } of plan.tracks) {
    bytes += checkedLaneBytes(eventLanes, trackId);
    await pause();
  }
  const checked = resolveEffectInstanceAutomationLanes(validateFrame(plan));
  // An unchanged plan comes back as the same object and needs no second check; resolved lanes do.
  if (checked !== plan) validateFrame(checked);
  assertPlaybackPlanPayloadFits(bytes + utf8ByteLength(JSON.stringify(withoutLanes(checked))));
  return checked;
}

const checkedLaneBytes = rememberPerOwner((eventLanes: readonly PlaybackEventLane[], trackId: string): number => {
  for (const lane of eventLanes) {
    const message = describeEventLaneError(lane, trackId);
    if (message !== null) throw new Error(message);
  }
  validatePlaybackPlanVoiceDensity({ tracks: [{ trackId, eventLanes }] });
  // The frame's JSON already counts "[]" for each track, so those two bytes are taken off: lanes
  // packed into 100 bytes add 98.
  return packedLanes(eventLanes).bytes.length - NO_LANES.length;
});

function validateFrame(plan: PlaybackPlan): PlaybackPlan {
  validatePlaybackPlanContent(withoutLanes(plan));
  return plan;
}

const NO_LANES = "[]";

const withoutLanes = (plan: PlaybackPlan): PlaybackPlan => ({
  ...plan,
  tracks: plan.tracks.map((track) => ({ ...track, eventLanes: [] })),
});
