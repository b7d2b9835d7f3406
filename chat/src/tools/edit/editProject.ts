/*
 * Turns a request to change project settings into a list of project operations and hands it to
 * runProjectEdit. The input is parsed by its schema, tempo, key, scale and time signature are then
 * brought to offered values, a change of meter may add rewritten clip texts, and the loop is
 * checked last, on the merged values. Whatever doesn't fit is thrown as a ProjectOpError before a
 * list exists, so a refused request yields no operations.
 */
import { buildLocalMeterChangePlan } from "@corvane/agent";
import {
  type EditProjectInput,
  type EditProjectUpdates,
  editProjectInputSchema,
  KEY_NAMES,
  SCALES,
  TIME_SIGNATURE_OPTIONS,
} from "@corvane/agent-contracts";
import { normalizeRavoScript } from "@corvane/midi-shared";
import { type AgentProjectSnapshot, listProjectClips } from "@corvane/page/project/read";
import { applyProjectOperations, indexById, ProjectOpError, type ProjectOperation } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { requireNoRecording } from "../audio/setTransport.ts";
import { defineClientTool } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { viewOf } from "../toolProjectState.ts";
import { type EditOptions, runProjectEdit } from "./runProjectEdit.ts";

export const editProjectToolEntry = defineClientTool({
  tool: "edit_project",
  run: (input, context) => runEditProject(input ?? {}, context.port, context),
  results: compactReceiptToolResults,
});

/** What somebody who is recording plays to. */
const TIMING = ["tempo", "timeSignature", "loopStart", "loopEnd", "loopEnabled"] as const;

export function runEditProject(input: unknown, port: ProjectToolPort, options: EditOptions) {
  const parsed = editProjectInputSchema.parse(input);
  return runProjectEdit(port, options, async (before) => {
    const operations = buildEditProjectOperations(parsed, port.getSnapshot());
    // A trial run whose snapshot serves only for the comparison below. Comparing results and not
    // the request lets a tempo of 120 pass during a recording when it is 120 already.
    const { snapshot: after } = applyProjectOperations(before, operations);
    if (TIMING.some((field) => after.project[field] !== before.project[field])) await requireNoRecording(port);
    return operations;
  });
}

export function buildEditProjectOperations(
  { updates }: EditProjectInput,
  snapshot: AgentProjectSnapshot,
): ProjectOperation[] {
  let patch = normalizeProjectUpdates(updates);
  const rewrites: ProjectOperation[] = [];
  // Runs before the loop check, because a new meter may also move the loop. A bound that the
  // caller named wins over the one from the plan, and a clip without migrated text is skipped.
  if (patch.timeSignature) {
    const clips = indexById(listProjectClips(viewOf(snapshot)));
    const { loopStart, loopEnd, activeCompositionSettings } = snapshot;
    const state = { entities: { clips: Object.fromEntries(clips) }, loopStart, loopEnd };
    const current = activeCompositionSettings?.timeSignature || "4/4";
    const plan = buildLocalMeterChangePlan(current, patch.timeSignature, state);
    if (plan) {
      const { newNormalized, loopAfter, clipMigrations } = plan;
      const loop = { loopStart: patch.loopStart ?? loopAfter.start, loopEnd: patch.loopEnd ?? loopAfter.end };
      patch = { ...patch, timeSignature: newNormalized, ...loop };
      for (const { clipId, ravoscript } of clipMigrations) {
        const clip = clips.get(clipId);
        if (!clip || ravoscript === undefined) continue;
        rewrites.push({
          type: "clip.content.replace",
          clipId,
          expectedVersion: clip.version,
          ravoscript: normalizeRavoScript(ravoscript, newNormalized),
        });
      }
    }
  }
  requireLoopBounds(patch, snapshot);
  return [{ type: "project.update", updates: pickDefined(patch) }, ...rewrites];
}

function requireLoopBounds({ loopStart, loopEnd }: EditProjectUpdates, snapshot: AgentProjectSnapshot): void {
  if (loopStart === undefined && loopEnd === undefined) return;
  // A bound that wasn't given is read from the project, or is 0. With a stored loop of 4 to 8, a
  // loopStart of 8 alone is refused, since 8 isn't greater than 8.
  const start = loopStart ?? snapshot.loopStart ?? 0;
  const end = loopEnd ?? snapshot.loopEnd ?? 0;
  if (end <= start) refuse(`Invalid loop bounds: loopEnd (${end}) must be greater than loopStart (${start})`);
}

/** Brings what the agent wrote to the values that the studio offers. */
export const normalizeProjectUpdates = (updates: EditProjectUpdates): EditProjectUpdates => ({
  ...updates,
  ...pickDefined({
    tempo: ifGiven(updates.tempo, checkedTempo),
    key: ifGiven(updates.key, keyNamed),
    scale: ifGiven(updates.scale, scaleNamed),
    timeSignature: ifGiven(updates.timeSignature, offeredTimeSignature),
  }),
});

const ifGiven = <Value, Result>(value: Value | null | undefined, read: (value: Value) => Result): Result | undefined =>
  value === undefined || value === null ? undefined : read(value);

function checkedTempo(tempo: number): number {
  if (!Number.isInteger(tempo)) refuse("Invalid tempo: must be an integer between 20 and 300");
  if (tempo < 20 || tempo > 300) refuse(`Invalid tempo: ${tempo} is outside the valid range 20-300`);
  return tempo;
}

function keyNamed(key: string): string {
  // A flat is mostly typed as a letter.
  const wanted = key.trim().replace(/(?<=^[A-G])b$/, "♭");
  // From strict to loose. "Eb" becomes "E♭" and is found as a part of "D#/E♭". A plain "b" has no
  // letter before it, stays as it is and matches "B" by letter case, before the search for parts
  // is reached.
  return (
    KEY_NAMES.find((name) => name === wanted) ??
    KEY_NAMES.find((name) => name.toLowerCase() === wanted.toLowerCase()) ??
    KEY_NAMES.find((name) => name.includes(wanted)) ??
    refuse(`Invalid key: ${key}. Valid keys: ${KEY_NAMES.join(", ")}`)
  );
}

function scaleNamed(scale: string): string {
  const wanted = scale.trim().toLowerCase();
  const names = SCALES.map(({ name }) => name);
  return (
    names.find((name) => name.toLowerCase() === wanted) ??
    refuse(`Invalid scale: ${scale}. Valid scales: ${names.join(", ")}`)
  );
}

function offeredTimeSignature(timeSignature: string): string {
  const wanted = timeSignature.trim();
  // "3/4" gives [3, 4], "waltz" gives undefined, and "0/4" has the right form but fails the check
  // for numbers below 1.
  const numbers = /^(\d+)\/(\d+)$/.exec(wanted)?.slice(1).map(Number);
  if (!numbers) {
    refuse(`Invalid time signature format: ${timeSignature}. Expected format: "beats/noteValue" (e.g., "4/4", "3/4")`);
  }
  if (numbers.some((number) => number < 1)) {
    refuse(`Invalid time signature values: ${timeSignature}. Both numerator and denominator must be positive integers`);
  }
  // Compared as text, so a well-formed meter such as "5/7" still has to be on the list.
  return (
    TIME_SIGNATURE_OPTIONS.find((option) => option === wanted) ??
    refuse(`Unsupported time signature: ${timeSignature}. Supported: ${TIME_SIGNATURE_OPTIONS.join(", ")}`)
  );
}

/**
 * The return type never lets this stand after `??` and tells TypeScript that `numbers` is defined
 * after the format check.
 */
function refuse(message: string): never {
  throw new ProjectOpError(message, "INVALID_INPUT");
}
