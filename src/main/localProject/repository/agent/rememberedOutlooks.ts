import { createHash } from "node:crypto";
import { type EngineProjectSnapshot, guardedProjectMetadata, stableStringify } from "@corvane/project-ops";
import type { Connected } from "../statement.ts";
import { judgeReverts } from "./revertOutlook.ts";
import { touchedTrackIds } from "./stagedInverse.ts";
import { meet, together, workOf } from "./touchedWork.ts";
import type { LoggedReceipt, NotesInTurn, UndoneReceipt } from "./withoutUndone.ts";

export interface JudgedChange extends LoggedReceipt {
  readonly row: { readonly metadata_json: string | null };
}

type Outlooks = ReturnType<typeof judgeReverts>;

interface JudgedTurn {
  /** All that the judgement depends on. Snapshots share what hasn't changed, so the same entity is the same object. */
  readonly grounds: readonly unknown[];
  readonly outlooks: Outlooks;
}

interface Judged {
  /** By the message. */
  readonly turns: ReadonlyMap<string, JudgedTurn>;
  readonly undone: string;
  readonly notes: NotesInTurn["known"];
}

/** Of the project whose turns were listed last. */
const judgedLast = new WeakMap<Connected["db"], Judged>();

/**
 * Judges turns like `judgeReverts`, but each only when something was changed since on the tracks that it had touched: trying
 * all of a large song's turns takes long, and the list is asked for after each edit.
 */
export function rememberOutlooks(
  { db }: Connected,
  snapshot: EngineProjectSnapshot,
  undone: readonly UndoneReceipt[],
  now: number,
  readNotes: NotesInTurn["read"],
): (messageId: string, changes: readonly JudgedChange[]) => Outlooks {
  const before = judgedLast.get(db);
  const turns = new Map<string, JudgedTurn>();
  const names = [
    snapshot.project.timeSignature,
    ...undone.map(({ reference, undoneAt }) => `${reference} ${undoneAt}`),
  ];
  // Of the notes, only what was written before these were taken back matters.
  const known = before?.undone === names.join("\n") ? before.notes : [];
  judgedLast.set(db, { turns, undone: names.join("\n"), notes: known });
  const groundsOf = findGrounds(snapshot, undone);
  return (messageId, changes) => {
    const grounds = groundsOf(changes);
    const turn = before?.turns.get(messageId);
    const isAsBefore =
      turn?.grounds.length === grounds.length && grounds.every((each, index) => each === turn.grounds[index]);
    const outlooks = isAsBefore
      ? turn.outlooks
      : judgeReverts(changes, snapshot, undone, now, { read: readNotes, known });
    turns.set(messageId, { grounds, outlooks });
    return outlooks;
  };
}

function findGrounds(live: EngineProjectSnapshot, undone: readonly UndoneReceipt[]) {
  const { tracks, clips, automationLanes = [], project } = live;
  const settings = stableStringify(guardedProjectMetadata(project));
  // What comes back needs a free name and a place.
  const order = tracks.map(({ id, name, orderIndex }) => `${id} ${orderIndex} ${name}`).join("\n");
  const clipsByTrack = Map.groupBy(clips, ({ trackId }) => trackId);
  const lanesByTrack = Map.groupBy(automationLanes, ({ trackId }) => trackId);
  const undoneReferences = new Set(undone.map(({ reference }) => reference));
  const undoneLastFirst = undone
    .toReversed()
    .map((receipt) => ({ name: `${receipt.reference} ${receipt.undoneAt}`, work: workOf(receipt), receipt }));
  const trackOfClip = new Map(clips.map(({ id, trackId }) => [id, trackId]));

  return (changes: readonly JudgedChange[]): readonly unknown[] => {
    const sides = changes.flatMap(({ inverse }) => [inverse.beforeSnapshots, inverse.afterSnapshots]);
    const own = changes.flatMap(({ reference, row }) => [
      reference,
      hashOf(row.metadata_json),
      undoneReferences.has(reference),
    ]);
    const common = [...own, settings, order];
    // The tempo and the meter concern everything.
    if (sides.some((side) => side.project)) {
      return [...common, ...undoneLastFirst.map(({ name }) => name), ...tracks, ...clips, ...automationLanes];
    }
    const touched = new Set(
      sides.flatMap((side) => [
        ...Object.keys(side.tracks),
        ...Object.values(side.clips).flatMap(({ id, trackId }) => [trackId, trackOfClip.get(id) ?? trackId]),
        ...Object.values(side.automationLanes).map(({ trackId }) => trackId),
      ]),
    );
    // What was taken back under a change has become part of it, as has what was taken back under that.
    const newest = changes[0]?.localSequence ?? 0;
    let work = together(changes.map(workOf));
    for (const under of undoneLastFirst) {
      if (under.receipt.localSequence >= newest || !meet(work, under.work)) continue;
      work = together([work, under.work]);
      common.push(under.name);
      for (const id of touchedTrackIds(under.receipt.inverse)) touched.add(id);
    }
    const present = tracks.filter(({ id }) => touched.has(id));
    const on = [...touched].flatMap((id) => [...(clipsByTrack.get(id!) ?? []), ...(lanesByTrack.get(id) ?? [])]);
    return [...common, ...present, ...on];
  };
}

const hashOf = (text: string | null) =>
  createHash("sha1")
    .update(text ?? "")
    .digest("base64");
