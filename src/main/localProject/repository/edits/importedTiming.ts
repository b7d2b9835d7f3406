import { type HistoryRestoreRequest, normalizeHistoryMeter } from "@corvane/agent";
import {
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  type HistoryStepBasis,
  type ProjectOperation,
  valuesEqual,
} from "@corvane/project-ops";
import { findOperationByClientOpId } from "../operationLog.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { inMeterOf, takenBackReader } from "../sync/carriedSteps.ts";
import { findHistoryStep } from "./repeatedMutation.ts";

// Two people have imported music apart, and both files have brought the same tempo or meter.

interface TimedImport {
  readonly isEarlier: boolean;
  /** What it has set in the project. */
  readonly settings: Readonly<Record<string, unknown>>;
  /** Whether something of the music is still there. */
  readonly isThere: boolean;
}

export interface ImportedTiming {
  /** The imports of others which the maker of the edit hadn't seen then. */
  readonly others: readonly TimedImport[];
  /** What was first done, where the edit has been undone and done again since, or is to be. */
  readonly first?: HistoryStepBasis | undefined;
}

export function findImportedTiming(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  { clientOpIds = [] }: HistoryRestoreRequest,
): ImportedTiming {
  const { projectId } = live;
  const edit = findOperationByClientOpId(store, projectId, clientOpIds[0] ?? "");
  if (!edit) return { others: [] };
  const takenBackBy = takenBackReader(store);
  let firstId = edit.id;
  for (let id: string | undefined = firstId; id; id = takenBackBy(id).at(-1)) firstId = id;
  const query = statement<{ clientOpId: string; ops_json: string; isEarlier: number }>(
    store,
    `SELECT own.client_op_id AS clientOpId, theirs.ops_json, theirs.remote_revision < own.remote_revision AS isEarlier
     FROM project_operation_log AS own
     JOIN project_operation_log AS theirs ON theirs.project_id = own.project_id
     WHERE own.id = ? AND instr(own.ops_json, '"project.update"') > 0 AND theirs.status = 'remote'
       AND theirs.remote_revision > own.base_revision AND instr(theirs.ops_json, '"project.update"') > 0`,
  );
  const rows = query.all(firstId);
  const others = rows.flatMap((row) => {
    const ops: readonly ProjectOperation[] = JSON.parse(row.ops_json);
    const made = ops.flatMap(createdIds);
    if (made.length === 0) return [];
    const settings = Object.assign({}, ...ops.map((op) => (op.type === "project.update" ? op.updates : {})));
    const isThere = made.some((id) => findTrack(live, id) ?? findClip(live, id));
    return { isEarlier: row.isEarlier === 1, settings, isThere };
  });
  const isRepeated = others.length > 0 && firstId !== edit.id;
  return { others, ...(isRepeated && { first: findHistoryStep(store, projectId, rows[0]!.clientOpId) }) };
}

/**
 * Others' imports had come in underneath (`carried`), and are gone: the tempo and the meter from before them are this step's to bring
 * back, as it was `recorded`. One that was done again while they were there may have changed neither, and brings both along all the
 * same.
 */
export function withTimingBefore(
  carried: HistoryRestoreRequest,
  recorded: HistoryRestoreRequest,
  { others, first }: ImportedTiming,
): HistoryRestoreRequest {
  const [basis, own] = [carried.bases[0], first ?? recorded.bases[0]];
  const isUndo = carried.direction === "undo";
  const isMissing = first !== undefined || (isUndo && others.some(({ isEarlier }) => isEarlier));
  const isNeeded = isUndo && others.some(({ isThere }) => isThere);
  if (!isMissing || isNeeded || !basis || !own || carried.bases.length + recorded.bases.length > 2) return carried;
  const changed = TIMING.filter((name) => first && basis.before.project?.[name] !== basis.after.project?.[name]);
  const isMeterKnown = changed.includes("timeSignature");
  const step = isMeterKnown ? basis : inMeterOf(own.meter, basis);
  const isFound = ([id]: readonly [string, unknown]) => !isMeterKnown && Object.hasOwn(own.before.clips, id);
  const side = (name: "before" | "after") => {
    const { project, clips } = own[name];
    const found = Object.fromEntries(Object.entries(clips).filter(isFound));
    const known = Object.fromEntries(changed.map((setting) => [setting, basis[name].project![setting]]));
    return {
      ...step[name],
      clips: { ...step[name].clips, ...found },
      ...(project && { project: { ...project, ...known } }),
    };
  };
  return { ...carried, bases: [{ ...step, before: side("before"), after: side("after") }] };
}

const TIMING = ["tempo", "timeSignature"] as const;

/** The step without what others' music still needs, and how much that is. */
export function withTimingOfOthers(
  live: EngineProjectSnapshot,
  step: HistoryRestoreRequest,
  { others }: ImportedTiming,
): { readonly step: HistoryRestoreRequest; readonly keptCount: number } {
  if (step.direction === "redo") return { step, keptCount: 0 };
  const isNeeded = (name: string, value: unknown) =>
    others.some(
      ({ isThere, settings }) => isThere && Object.hasOwn(settings, name) && valuesEqual(settings[name], value),
    );
  const needed = Object.entries(live.project).filter(([name, value]) => isNeeded(name, value));
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  let keptCount = 0;
  const bases = step.bases.map((basis): HistoryStepBasis => {
    const [before, after] = [basis.before.project, basis.after.project].map(
      (side) => new Map(Object.entries(side ?? {})),
    );
    const kept = needed.filter(
      ([name, value]) => valuesEqual(after!.get(name), value) && !valuesEqual(before!.get(name), value),
    );
    if (!basis.before.project || kept.length === 0) return basis;
    keptCount += kept.length;
    const isMeterKept = kept.some(([name]) => name === "timeSignature");
    const inMeter = isMeterKept ? inMeterOf({ before: meter, after: meter }, basis) : basis;
    const project = { ...basis.before.project, ...Object.fromEntries(kept) };
    return { ...inMeter, before: { ...inMeter.before, project } };
  });
  return keptCount > 0 ? { step: { ...step, bases }, keptCount } : { step, keptCount };
}
