/*
 * Runs one table of targets through the four functions that resolve them, so that id, display
 * name, automatable flag and spec are checked against each other. A row gives the target, its
 * context, the expected id and the expected name. The name "Automation" also marks rows for which
 * the catalogue holds no spec.
 */
import { expect, test } from "vitest";
import type { AutomationTarget } from "../automation/automationTarget.ts";
import {
  automationTargetDisplayName,
  automationTargetToSpecId,
  isAutomatableTarget,
  lookupParamSpec,
  type ParamSpecContext,
} from "./automationTargetSpec.ts";

const trackId = "t1";
const cutoff: AutomationTarget = { kind: "effect", trackId, slot: 0, param: "cutoffHz" };
const tone: AutomationTarget = { kind: "instrument", trackId, param: "tone" };
const instance = (effectInstanceId: string, param: string): AutomationTarget => ({
  kind: "effectInstance",
  trackId,
  effectInstanceId,
  param,
});

// An id can be formed without a spec behind it, as for an equalizer's cutoffHz. An effect instance
// takes its kind from its own id: "reverb" wins over the context's "eq", and "Reverb" is not
// rescued by a context that says "reverb".
test.each<[AutomationTarget, ParamSpecContext | undefined, string | null, string]>([
  [{ kind: "master", param: "gain" }, undefined, "master.gain", "Master Gain"],
  [{ kind: "track", trackId, param: "pan" }, undefined, "track.pan", "Pan"],
  [{ kind: "track", trackId, param: "width" as "pan" }, undefined, null, "Automation"],
  [cutoff, { effectKind: "filter" }, "effect.filter.cutoffHz", "Filter Cutoff"],
  [cutoff, { effectKind: "eq" }, "effect.eq.cutoffHz", "Automation"],
  [cutoff, undefined, null, "Automation"],
  [instance("reverb", "wet"), { effectKind: "eq" }, "effect.reverb.wet", "Reverb Mix"],
  [instance("spectrum", "decay"), undefined, "effect.spectrum.decay", "Automation"],
  [instance("Reverb", "wet"), { effectKind: "reverb" }, null, "Automation"],
  [tone, { deviceKind: "drums" }, "instrument.drums.tone", "Drums Tone"],
  [tone, { effectKind: "filter" }, null, "Automation"],
  [{ kind: "midi", trackId, controller: 7 }, undefined, "midi.cc7", "Channel Volume (CC7)"],
  [{ kind: "midi", trackId, controller: 11 }, undefined, "midi.cc11", "Automation"],
])("%j in %j is %s, %s", (target, context, specId, name) => {
  expect(automationTargetToSpecId(target, context)).toBe(specId);
  expect(automationTargetDisplayName(target, context)).toBe(name);
  // Holds only as long as no real parameter is called "Automation".
  expect(isAutomatableTarget(target, context)).toBe(name !== "Automation");
  expect(lookupParamSpec(target, context)?.targetId).toBe(name === "Automation" ? undefined : specId);
});
