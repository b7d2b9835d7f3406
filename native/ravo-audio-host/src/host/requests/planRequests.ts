/*
 * Checks the requests that set or clear the plan to be played, then hands them to `LivePlans`.
 * Each needs a configured engine and an envelope; installing also needs a plan, from the line or
 * from a file. Install and replace run the same code and differ only in the name that their
 * refusals carry.
 */
import { isPlaybackPlanEnvelope, type PlaybackPlanEnvelope } from "@corvane/agent/audioEngine";
import { invalidRequest } from "../hostError.ts";
import type { LivePlans } from "../live/livePlans.ts";
import type { Members } from "../members.ts";
import type { Handlers } from "./handlers.ts";
import { partSourceOf } from "./partSourceOf.ts";

type PlanRequest = "install_playback_plan" | "replace_playback_plan" | "clear_playback_plan";

/** What is to be played. */
export function planRequests(
  plans: LivePlans,
  folders: readonly string[],
  isConfigured: () => boolean,
): Handlers<PlanRequest> {
  // The order decides the refusal: before configure, even a request with a bad envelope hears
  // about configure. What is returned is `members` itself, narrowed by the guard.
  function envelopeOf(type: PlanRequest, members: Members): PlaybackPlanEnvelope {
    if (!isConfigured()) throw invalidRequest(`${type} requires configure before playback commands`);
    if (!isPlaybackPlanEnvelope(members)) {
      throw invalidRequest(`${type} requires rendererEpoch, audioGeneration and sessionId`);
    }
    return members;
  }

  const install = (type: PlanRequest) => async (members: Members) => {
    const envelope = envelopeOf(type, members);
    const source = await partSourceOf(members, "plan", folders);
    if (!source) throw invalidRequest(`${type} requires a plan`);
    return await plans.install(source, envelope);
  };

  return {
    install_playback_plan: install("install_playback_plan"),
    replace_playback_plan: install("replace_playback_plan"),
    clear_playback_plan: (members) => plans.clear(envelopeOf("clear_playback_plan", members)),
  };
}
