/*
 * Plans how a project moves to another meter. The local plan parses both meters, rescales the loop
 * by bars and collects the clip texts that read differently; the operations are then derived from
 * that plan, with the project's update ahead of the clips'. Proposed texts are part of the plan
 * only. Nothing here changes the state it is given.
 */
import {
  metersEquivalent,
  normalizeRavoScript,
  parseMeterInfo,
  reencodeRavoscriptForTimeSignature,
} from "@corvane/midi-shared";
import { type EngineProjectSnapshot, indexById, type ProjectOperation } from "@corvane/project-ops";
import { rescaleLoopBoundsForTimeSignature } from "./loopBounds.ts";

type TimeSignature = string | null | undefined;

/** What of a project is written in its meter. */
interface MeterChangeState {
  readonly entities: { readonly clips: Readonly<Record<string, MeterChangeClip>> };
  readonly loopStart?: number | null;
  readonly loopEnd?: number | null;
}

interface MeterChangeClip {
  readonly id: string;
  readonly ravoscript: string;
  readonly provisionalRavoscript?: string | null;
}

/** A clip's texts in the new meter; one that reads the same in both is absent. */
interface ClipMeterMigration {
  readonly clipId: string;
  readonly ravoscript?: string;
  readonly provisionalRavoscript?: string;
}

interface LocalMeterChangePlan {
  readonly oldNormalized: string;
  readonly newNormalized: string;
  /**
   * A bound that isn't set is 0 here, so this alone doesn't tell whether there is a loop.
   */
  readonly loopBefore: LoopBounds;
  readonly loopAfter: LoopBounds;
  readonly clipMigrations: readonly ClipMeterMigration[];
}

interface LoopBounds {
  readonly start: number;
  readonly end: number;
}

/**
 * The operations that give a project another meter: every note keeps its place in beats under a new bar and beat, and
 * the loop its bars. None when both meters count alike.
 */
export function planMeterChangeOps(live: EngineProjectSnapshot, newTimeSignature: TimeSignature): ProjectOperation[] {
  const { timeSignature, loopStart, loopEnd } = live.project;
  const clips = indexById(live.clips);
  const state = { entities: { clips: Object.fromEntries(clips) }, loopStart, loopEnd };
  const plan = buildLocalMeterChangePlan(timeSignature, newTimeSignature, state);
  if (!plan) return [];

  const { newNormalized, loopAfter, clipMigrations } = plan;
  // The plan has numbers even where the project has no loop: from 4/4 to 3/4, two missing bounds
  // become 0 and 3. Without this check the update would give such a project a loop.
  const hasLoop = typeof loopStart === "number" && typeof loopEnd === "number";
  const loop = hasLoop ? { loopStart: loopAfter.start, loopEnd: loopAfter.end } : {};
  const operations: ProjectOperation[] = [
    { type: "project.update", updates: { timeSignature: newNormalized, ...loop } },
  ];
  // The texts are in the new meter by now, so they have to be normalized in that one, not in the
  // old.
  const normalized = onceForEachText((text) => normalizeRavoScript(text, newNormalized));
  for (const { clipId, ravoscript } of clipMigrations) {
    const clip = clips.get(clipId);
    // A clip of which only the proposal has changed is in the plan without `ravoscript`.
    if (!clip || ravoscript === undefined) continue;
    // The version is that of the clip the new text was made from.
    const patch = { ravoscript: normalized(ravoscript), expectedVersion: clip.version };
    operations.push({ type: "clip.update", clipId, patch });
  }
  return operations;
}

/** Null when both meters count alike. */
export function buildLocalMeterChangePlan(
  oldTimeSignature: TimeSignature,
  newTimeSignature: TimeSignature,
  state: MeterChangeState,
): LocalMeterChangePlan | null {
  const [oldMeter, newMeter] = [parseMeterInfo(oldTimeSignature), parseMeterInfo(newTimeSignature)];
  if (metersEquivalent(oldMeter, newMeter)) return null;
  // From here on the parsed spelling counts, so that " 3/4 " is written as "3/4" and a missing
  // meter has a name too.
  const [oldNormalized, newNormalized] = [oldMeter.timeSignature, newMeter.timeSignature];
  const loopBefore = { start: state.loopStart ?? 0, end: state.loopEnd ?? 0 };
  const loop = rescaleLoopBoundsForTimeSignature(loopBefore.start, loopBefore.end, oldNormalized, newNormalized);
  return {
    oldNormalized,
    newNormalized,
    loopBefore,
    loopAfter: { start: loop.loopStart, end: loop.loopEnd },
    clipMigrations: collectClipMigrationsFromState(state, oldNormalized, newNormalized),
  };
}

export function collectClipMigrationsFromState(
  state: MeterChangeState,
  oldTimeSignature: TimeSignature,
  newTimeSignature: TimeSignature,
): ClipMeterMigration[] {
  // One cache serves both texts of all clips, which works since the two meters stay the same for
  // the whole call.
  const rewritten = onceForEachText((text) =>
    reencodeRavoscriptForTimeSignature(text, oldTimeSignature, newTimeSignature),
  );
  const reencoded = (text: string | null | undefined) => {
    if (!text?.trim()) return undefined;
    const next = rewritten(text);
    // A text that comes back unchanged is dropped, so that a clip whose notes all lie in the first
    // beat of the first bar isn't rewritten from 4/4 to 3/4.
    return next === text ? undefined : next;
  };
  return Object.values(state.entities.clips).flatMap((clip) => {
    const ravoscript = reencoded(clip.ravoscript);
    const provisionalRavoscript = reencoded(clip.provisionalRavoscript);
    if (ravoscript === undefined && provisionalRavoscript === undefined) return [];
    // Spreading `false` adds no key, so an unchanged text is absent rather than present as
    // undefined.
    return {
      clipId: clip.id,
      ...(ravoscript !== undefined && { ravoscript }),
      ...(provisionalRavoscript !== undefined && { provisionalRavoscript }),
    };
  });
}

/** Most clips of a long song are copies. */
function onceForEachText(change: (text: string) => string): (text: string) => string {
  // Lives as long as the returned function, so `change` must depend on nothing but the text. An
  // empty result is kept as well, since `??` passes over only null and undefined.
  const known = new Map<string, string>();
  return (text) => {
    const changed = known.get(text) ?? change(text);
    known.set(text, changed);
    return changed;
  };
}
