/*
 * Tells the agent which effects a track has, in insert order, and on request their parameters, the
 * preset those match and the specs of what can be set. The track is looked up first, and a failed
 * lookup goes back as it is. The effects are then normalized for building the entries, while the
 * stored object is kept aside to tell whether there was one. Gaps gather in a single collector on
 * the way and leave with the data, as omissions and sorted warnings.
 */
import { inspectEffectChainInputSchema } from "@corvane/agent-contracts";
import {
  DEFAULT_TRACK_EFFECTS,
  disabledTrackEffectKindMessage,
  EFFECT_PRESET_IDS_BY_KIND,
  effectInstanceIdForKind,
  filterParamSpecs,
  getEffectPresetParams,
  isTrackEffectKindEnabled,
  normalizeInsertOrder,
  normalizeTrackEffects,
  type ParamSpec,
  type TimeEffectRoute,
  type TrackEffectKind,
  type TrackEffectParams,
} from "@corvane/sound-catalog";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";
import { findInspectedTrack } from "./inspectedTrack.ts";
import { collectOmissions } from "./omissions.ts";
import { paramSpecDigest } from "./paramSpecDigest.ts";

export const inspectEffectChainToolEntry = defineClientTool({
  tool: "inspect_effect_chain",
  run: adaptInspectToolRun(inspectEffectChainInputSchema, runInspectEffectChain),
  results: inspectToolResults,
});

export function runInspectEffectChain(
  { trackId: givenId, includeParams, includeParamSpecs }: z.infer<typeof inspectEffectChainInputSchema>,
  context: InspectToolContext,
): ToolResultEnvelope {
  // Nothing is awaited from here to the return, so no edit can land between taking the revision
  // and reading the snapshot it is reported with.
  const begin = beginInspectTool(context, "inspect.effectChain");
  const found = findInspectedTrack(givenId, context.port.getSnapshot(), begin);
  if (!found.ok) return found.result;
  const { id: trackId, effects: stored } = found.track;
  const insertOrder = normalizeInsertOrder(stored?.insertOrder);
  // Normalizing gives settings to a kind that is in the insert order but has none stored, so
  // `settings[kind]` can be read unchecked below.
  const settings = normalizeTrackEffects(stored);

  const missing = collectOmissions();
  const warn = (code: string, message: string) => missing.warnings.push({ code, message });
  const disabled = insertOrder.filter((kind) => !isTrackEffectKindEnabled(kind));
  if (disabled.length > 0) {
    // Kinds that share a message would repeat it, so the Set keeps each note once.
    const notes = [...new Set(disabled.map(disabledTrackEffectKindMessage))].join(" ");
    warn(
      "UNSUPPORTED_MODEL_LIMITATION",
      `Track ${trackId} has disabled effect kind(s) ${disabled.join(", ")}. ${notes}`,
    );
  }
  // This still succeeds with an empty chain; the omission says that the emptiness comes from a
  // missing effects object.
  if (includeParams && !stored) {
    missing.omit(
      "effects.params",
      "FIELD_OMITTED",
      "Track has no effects object on the current snapshot.",
      `Track ${trackId} has no effects object; params expansion is empty.`,
    );
  }
  // The route is left out, as it only matters here whether there are specs at all. Such a kind
  // keeps its entry, with empty `paramSpecs`.
  const unspecified = includeParamSpecs ? insertOrder.filter((kind) => effectParamSpecs(kind).length === 0) : [];
  if (unspecified.length > 0) {
    const kinds = unspecified.join(", ");
    warn("UNSUPPORTED_MODEL_LIMITATION", `Track ${trackId} effect kinds without ParamSpecs: ${kinds}.`);
    warn("BEST_EFFORT_PARTIAL", `ParamSpec expansion omitted unavailable specs for: ${kinds}.`);
  }
  if (includeParamSpecs || stored) {
    warn(
      "UNSUPPORTED_MODEL_LIMITATION",
      `Track ${trackId} effect chain uses the flat TrackEffects insert-order model; nested topology is not available.`,
    );
  }

  const entries = insertOrder.map((kind, order) => {
    const params = settings[kind];
    const route = "route" in params ? params.route : undefined;
    // Spreading `undefined` or `false` adds no key: `route` shows only for a kind that has one,
    // and the expansions only when asked for.
    return {
      key: kind,
      id: effectInstanceIdForKind(kind),
      order,
      enabled: params.enabled,
      bypassed: !params.enabled,
      ...(route && { route }),
      ...(includeParams && { params: { ...params }, matchedPresetId: matchEffectPreset(kind, params) }),
      ...(includeParamSpecs && { paramSpecs: effectParamSpecs(kind, route).map(paramSpecDigest) }),
    };
  });
  const data = { projectRevision: begin.workingGeneration, trackId, effects: entries, ...missing.fields() };
  return successToolResult(data, begin.envelopeBase, { warnings: sortToolWarnings(missing.warnings) });
}

/** An effect that is sent to has a send level in place of its share of the signal. */
function effectParamSpecs(kind: TrackEffectKind, route?: TimeEffectRoute): readonly ParamSpec[] {
  // For a delay with the route "send" this drops `effect.delay.wet` and keeps
  // `effect.delay.sendLevel`; with another route, or none, it is the other way round.
  const unusedLevel = `effect.${kind}.${route === "send" ? "wet" : "sendLevel"}`;
  return filterParamSpecs({ category: "effect", targetIdPrefix: `effect.${kind}.` }).filter(
    ({ targetId }) => targetId !== unusedLevel,
  );
}

/** Whether an effect is on, and where it is inserted, is no part of its preset. */
const OUTSIDE_PRESETS = ["enabled", "route"];
/**
 * Absorbs floating-point rounding: 0.1 + 0.2 still matches 0.3, while 0.301 doesn't.
 */
const PRESET_EPSILON = 1e-6;

/** The first preset that sounds like the settings. */
export function matchEffectPreset<Kind extends TrackEffectKind>(
  kind: Kind,
  settings: TrackEffectParams[Kind],
): string | null {
  const current: Record<string, unknown> = { ...settings };
  const isPreset = (presetId: string) => {
    const preset: Record<string, unknown> = {
      ...DEFAULT_TRACK_EFFECTS[kind],
      ...getEffectPresetParams(kind, presetId),
    };
    // The keys of both sides count, so a setting that only one side has meets `undefined` and
    // rules the preset out. The defaults beneath the preset fill in what it doesn't mention.
    return Object.keys({ ...preset, ...current }).every(
      (key) => OUTSIDE_PRESETS.includes(key) || isSameValue(preset[key], current[key]),
    );
  };
  // When several presets match, the order of the list decides; when none does, the answer is null.
  return EFFECT_PRESET_IDS_BY_KIND[kind].find(isPreset) ?? null;
}

const isSameValue = (a: unknown, b: unknown): boolean =>
  typeof a === "number" && typeof b === "number" ? Math.abs(a - b) <= PRESET_EPSILON : a === b;
