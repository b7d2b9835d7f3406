/*
 * Describes the instrument device of one track: what is assigned to it and, each on request, its
 * patch, parameters, automation targets and the instruments that could be assigned. For audio
 * tracks the answer names what is left out instead. One omission collector is handed down to the
 * helpers, which write their gaps and warnings into it while they build their parts. It must be
 * read last, once all of them have run, or their entries would be lost.
 */
import { inspectDeviceInputSchema } from "@corvane/agent-contracts";
import { listAutomationTargets } from "@corvane/editors/automation";
import { formatPresetLabel, getUserPreset, presetKind } from "@corvane/editors/instruments";
import { isInstrumentSourceModified } from "@corvane/editors/music";
import { resolveInstrumentAssignment, trackDeviceKind } from "@corvane/page/project/read";
import { drumKitGroups } from "@corvane/playback/library";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import { isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import {
  type DeviceKind,
  filterParamSpecs,
  INSTRUMENT_MACRO_KEYS,
  isUserPresetId,
  lookupParamSpec,
  normalizeTrackInstrumentSource,
  pickDefined,
  synthModMatrixSummary,
  type TrackInstrumentSource,
  type UserPresetEnvelope,
} from "@corvane/sound-catalog";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { noteSeenInstrument } from "../runs/knownInstruments.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";
import { findInspectedTrack } from "./inspectedTrack.ts";
import { listAssignableInstruments } from "./instrumentCatalog.ts";
import { collectOmissions } from "./omissions.ts";
import { paramSpecDigest } from "./paramSpecDigest.ts";

export const inspectDeviceToolEntry = defineClientTool({
  tool: "inspect_device",
  run: adaptInspectToolRun(inspectDeviceInputSchema, runInspectDevice),
  results: inspectToolResults,
});

type InspectDeviceInput = z.infer<typeof inspectDeviceInputSchema>;
type Missing = ReturnType<typeof collectOmissions>;

const LIMITATION = "UNSUPPORTED_MODEL_LIMITATION";

export async function runInspectDevice(
  input: InspectDeviceInput,
  context: InspectToolContext,
): Promise<ToolResultEnvelope> {
  const begin = beginInspectTool(context, "inspect.device");
  const found = findInspectedTrack(input.trackId, context.port.getSnapshot(), begin);
  if (!found.ok) return found.result;
  const { track } = found;
  noteSeenInstrument(context, track);
  const missing = collectOmissions();
  // For an audio track this is undefined, as `omitDevice` only fills `missing`; spreading
  // undefined into `data` adds nothing.
  const device = isAudioTrack(track) ? omitDevice(track.id, input, missing) : await deviceDigest(track, input, missing);
  const data = {
    projectRevision: begin.workingGeneration,
    trackId: track.id,
    ...device,
    ...(input.includeInstrumentCatalog && {
      instrumentCatalog: await listAssignableInstruments(context.clientContext),
    }),
    ...missing.fields(),
  };
  return successToolResult(data, begin.envelopeBase, { warnings: sortToolWarnings(missing.warnings) });
}

/**
 * `assigned` is reported as omitted every time, the others only when they were asked for: with
 * `includePatch` alone, two omissions are recorded.
 */
function omitDevice(trackId: string, input: InspectDeviceInput, missing: Missing): void {
  const omit = (field: string, reason: string, subject: string) =>
    missing.omit(field, LIMITATION, reason, `Track ${trackId} is audio; ${subject} is not applicable.`);
  omit(
    "assigned",
    "Audio tracks do not have an assigned instrument device in the current model.",
    "instrument device inspection",
  );
  if (input.includePatch) omit("patch", "Audio tracks do not expose an instrument patch.", "patch expansion");
  if (input.includeParamSpecs) {
    omit("paramSpecs", "Audio tracks do not expose instrument ParamSpecs.", "instrument ParamSpec expansion");
  }
  if (input.includeAutomationTargets) {
    omit(
      "automationTargets",
      "Audio tracks do not expose instrument automation targets.",
      "instrument automation-target expansion",
    );
  }
}

async function deviceDigest(track: TrackRecord, input: InspectDeviceInput, missing: Missing) {
  const kind = trackDeviceKind(track);
  const source = normalizeTrackInstrumentSource(track.instrumentSource);
  const assigned = await assignedDigest(track, kind, source);
  // A sampler that plays a user sample needs no instrument id, so that isn't reported as a gap. By
  // now `assignedDigest` has already tried to derive a missing id from the preset.
  if (!assigned.instrumentId && !assigned.userSample) {
    missing.omit(
      "assigned.instrumentId",
      "FIELD_OMITTED",
      "Track has no assigned instrument/preset id on the current snapshot.",
      `Track ${track.id} has no assigned instrument/preset id.`,
    );
  }
  return {
    assigned,
    ...pickDefined({ noteMap: kind === "drums" ? drumKitGroups(track) : undefined }),
    ...(input.includePatch && { patch: patchDigest(track, kind, source, missing) }),
    ...(input.includeParamSpecs && paramSpecsDigest(track.id, kind, missing)),
    ...(input.includeAutomationTargets && { automationTargets: automationTargetsDigest(track, kind, missing) }),
  };
}

async function assignedDigest(track: TrackRecord, deviceKind: DeviceKind, source: TrackInstrumentSource) {
  const { instrumentId, presetId } = track;
  const sample = deviceKind === "sampler" ? source.samplerSample : undefined;
  // The preset is resolved only for a track with neither an `instrumentId` nor a sample. With no
  // `instrumentId` and `presetId` "p1", the id and the label come from what "p1" resolves to; if
  // it resolves to nothing, the label is made from "p1" itself and no id is given.
  const resolved = !instrumentId && presetId && !sample ? resolveInstrumentAssignment(presetId) : undefined;
  // The fallback gives a synth without ids a key to be judged by. The preset comes first here,
  // while the label below prefers the instrument: with instrument "a" and preset "b", the key is
  // "b" and the label is made from "a".
  const presetKey = presetId || instrumentId || "Sine Wave";
  const isSynth = deviceKind === "synth";
  const userPreset = isSynth && isUserPresetId(presetKey) ? await readUserPreset(presetKey) : undefined;
  const presetLabel = sample ? "" : formatPresetLabel(instrumentId || resolved?.presetId || presetId);
  // Undefined when the preset isn't a user preset or couldn't be read; `modified` is then worked
  // out without a baseline.
  const baselinePatch = userPreset?.payload.patch;
  return {
    ...pickDefined({ instrumentId: instrumentId || resolved?.instrumentId || undefined }),
    deviceKind,
    ...pickDefined({ presetName: userPreset?.name || presetLabel || undefined }),
    ...(isSynth && {
      origin: presetKind(presetKey),
      modified: isInstrumentSourceModified({
        deviceKind,
        presetId: presetKey,
        instrumentSource: source,
        baselinePatch,
      }),
    }),
    ...(sample && { userSample: { label: sample.label, rootMidiNote: sample.rootMidiNote } }),
  };
}

/** Undefined when it can't be read: the rest of the device can be told all the same. */
async function readUserPreset(presetId: string): Promise<UserPresetEnvelope | undefined> {
  const answer = await getUserPreset(presetId);
  return (answer.ok && answer.value) || undefined;
}

/**
 * Only a synth answers with a resolved patch; the other kinds give their macro values. A synth
 * source that has `synthVoice` but no `synthPatch` is resolved all the same, with a warning. If
 * both are present, there is no warning.
 */
function patchDigest(track: TrackRecord, kind: DeviceKind, source: TrackInstrumentSource, missing: Missing) {
  if (kind !== "synth") return Object.fromEntries(INSTRUMENT_MACRO_KEYS.map((macro) => [macro, source[macro]]));
  if (!source.synthPatch && source.synthVoice) {
    missing.warnings.push({
      code: "BEST_EFFORT_PARTIAL",
      message: `Track ${track.id} synth patch was derived from legacy synthVoice state; Synth v2 wire fields may be incomplete.`,
    });
  }
  return resolveTrackSynthPatch(track.presetId || track.instrumentId, source);
}

function paramSpecsDigest(trackId: string, kind: DeviceKind, missing: Missing) {
  // The kind becomes part of the prefix, as in "instrument.synth.", and the closing dot keeps out
  // a kind whose name merely starts the same.
  const specs = filterParamSpecs({ category: "instrument", targetIdPrefix: `instrument.${kind}.` });
  const paramSpecs = specs.map(paramSpecDigest);
  // Synths alone get the warning and the modulation summary; for other kinds the `modMatrix` key
  // is absent.
  if (kind !== "synth") return { paramSpecs };
  missing.warnings.push({
    code: LIMITATION,
    message: `Track ${trackId} Synth v2 patch fields beyond the ParamSpec allowlist are not exposed as ParamSpecs.`,
  });
  return { paramSpecs, modMatrix: synthModMatrixSummary() };
}

function automationTargetsDigest(track: TrackRecord, deviceKind: DeviceKind, missing: Missing) {
  if (deviceKind === "drums") {
    missing.omit(
      "automationTargets",
      LIMITATION,
      `Instrument automation targets are unavailable for device kind "${deviceKind}".`,
      `Track ${track.id} device kind "${deviceKind}" has no seedable instrument automation targets.`,
    );
  }
  // Targets of other kinds are dropped. One without a spec stays in the list, still described by
  // its raw `target`, whereas inspect_automation leaves such a target out.
  return listAutomationTargets(track, deviceKind)
    .filter(({ target }) => target.kind === "instrument")
    .map(({ target, group, label, staticValue }) => ({
      ...pickDefined({ targetId: lookupParamSpec(target, { deviceKind })?.targetId }),
      group,
      label,
      staticValue,
      deviceKind,
      target,
    }));
}
