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
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { inMeterOf } from "../sync/carriedSteps.ts";

// Two people have imported music apart, and both files have brought the same tempo or meter.

interface TimedImport {
  readonly isEarlier: boolean;
  /** What it has set in the project. */
  readonly settings: Readonly<Record<string, unknown>>;
  /** Whether something of the music is still there. */
  readonly isThere: boolean;
}

/** Those of others which the maker of the edit hadn't seen then. */
export function findTimedImports(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  { bases, clientOpIds = [] }: HistoryRestoreRequest,
): readonly TimedImport[] {
  if (!bases.some(({ before, after }) => before.project && after.project)) return [];
  const query = statement<{ ops_json: string; isEarlier: number }>(
    store,
    `SELECT theirs.ops_json, theirs.remote_revision < own.remote_revision AS isEarlier
     FROM client_operation_keys AS keys
     JOIN project_operation_log AS own ON own.id = keys.operation_id
     JOIN project_operation_log AS theirs ON theirs.project_id = own.project_id
     WHERE keys.project_id = ? AND keys.client_op_id = ? AND theirs.status = 'remote'
       AND theirs.remote_revision > own.base_revision AND instr(theirs.ops_json, '"project.update"') > 0`,
  );
  return query.all(live.projectId, clientOpIds[0] ?? "").flatMap((row) => {
    const ops: readonly ProjectOperation[] = JSON.parse(row.ops_json);
    const made = ops.flatMap(createdIds);
    if (made.length === 0) return [];
    const settings = Object.assign({}, ...ops.map((op) => (op.type === "project.update" ? op.updates : {})));
    const isThere = made.some((id) => findTrack(live, id) ?? findClip(live, id));
    return { isEarlier: row.isEarlier === 1, settings, isThere };
  });
}

/**
 * Others' imports had come in underneath (`carried`), and are gone: the tempo and the meter from before them are this step's to bring
 * back, as it was `recorded`.
 */
export function withTimingBefore(
  carried: HistoryRestoreRequest,
  recorded: HistoryRestoreRequest,
  imports: readonly TimedImport[],
): HistoryRestoreRequest {
  const earlier = imports.filter(({ isEarlier }) => isEarlier);
  const [basis, own] = [carried.bases[0], recorded.bases[0]];
  if (earlier.length === 0 || earlier.some(({ isThere }) => isThere) || !basis || !own) return carried;
  if (carried.bases.length + recorded.bases.length > 2) return carried;
  const step = inMeterOf(own.meter, basis);
  const isFound = ([id]: readonly [string, unknown]) => Object.hasOwn(own.before.clips, id);
  const side = (name: "before" | "after") => {
    const { project, clips } = own[name];
    const found = Object.fromEntries(Object.entries(clips).filter(isFound));
    return { ...step[name], clips: { ...step[name].clips, ...found }, ...(project && { project }) };
  };
  return { ...carried, bases: [{ ...step, before: side("before"), after: side("after") }] };
}

/** The step without what others' music still needs, and how much that is. */
export function withTimingOfOthers(
  live: EngineProjectSnapshot,
  step: HistoryRestoreRequest,
  imports: readonly TimedImport[],
): { readonly step: HistoryRestoreRequest; readonly keptCount: number } {
  const isNeeded = (name: string, value: unknown) =>
    imports.some(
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
