import {
  type BeatSpan,
  mergeNotes,
  mergePoints,
  normalizeHistoryMeter,
  notesWrittenBy,
  RECORDED_SPANS_METADATA_KEY,
  reencodeNotes,
  withNotes,
} from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import { type EngineProjectSnapshot, findAutomationLane, findClip, type ProjectOperation } from "@corvane/project-ops";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import type { LocalMutationInput } from "./mutationRequest.ts";

/**
 * The request as it is to be applied to the project as it is now. An edit writes all notes of a clip, or all points of a
 * lane. What the agent or another device has put there since the page showed it would be lost, and after a change of
 * meter every note would move.
 */
export function withWorkOfOthers<Input extends LocalMutationInput>(store: LocalProjectStore, input: Input): Input {
  const { projectId, shown, ops, metadata } = input;
  if (!shown) return input;
  const { workingSnapshot } = requireProjectState(store, projectId);
  const notes = notesMerger(workingSnapshot, shown);
  const points = pointsMerger(workingSnapshot, shown, metadata?.[RECORDED_SPANS_METADATA_KEY] as readonly BeatSpan[]);
  return { ...input, ops: ops.map((op) => points(notes(op))) };
}

type Shown = NonNullable<LocalMutationInput["shown"]>;
type Merger = (op: ProjectOperation) => ProjectOperation;

function notesMerger(present: EngineProjectSnapshot, shown: Shown): Merger {
  const meter = normalizeHistoryMeter(present.project.timeSignature);
  const inMeter = (text: string) =>
    meter === shown.meter ? text : normalizeRavoScript(reencodeNotes(text, shown.meter, meter), meter);
  // Several operations may write in one clip.
  const base = new Map(Object.entries(shown.notes));
  const texts = new Map(Array.from(base.keys(), (id) => [id, findClip(present, id)?.ravoscript]));
  return (op) => {
    const written = notesWrittenBy(op);
    if (!written) return op;
    const { clipId = "", text } = written;
    const [before, now] = [base.get(clipId), texts.get(clipId)];
    const mine = inMeter(text);
    const merged = before === undefined || now === undefined ? mine : mergeNotes(inMeter(before), mine, now, meter);
    base.set(clipId, text);
    texts.set(clipId, merged);
    return merged === text ? op : withNotes(op, merged);
  };
}

function pointsMerger(present: EngineProjectSnapshot, shown: Shown, recorded?: readonly BeatSpan[]): Merger {
  return (op) => {
    if (op.type !== "automation.points.replace") return op;
    const [before, now] = [shown.points[op.laneId], findAutomationLane(present, op.laneId)?.points];
    return before && now ? { ...op, points: mergePoints(before, op.points, now, recorded) } : op;
  };
}
