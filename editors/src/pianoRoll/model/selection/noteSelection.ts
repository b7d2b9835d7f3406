// Notes have no lasting ids: they are lines of a text that anybody may change. A selection holds the lines as they were,
// and is looked up in the text as it is.

import { type NoteAddress, occurrencesAtLines, resolveOccurrences } from "@corvane/page/project/read";
import type { ScriptEdit } from "../edit/editNotesByAddress.ts";
import { addressesOfNoteIds, noteAddressesById, noteByLine, type ScriptProjection } from "../edit/scriptProjection.ts";

export interface NoteSelection {
  readonly addresses: readonly NoteAddress[];
  /** The note from which a range is selected. */
  readonly anchor: NoteAddress | null;
}

export const EMPTY_NOTE_SELECTION: NoteSelection = Object.freeze({ addresses: Object.freeze([]), anchor: null });

export interface ResolvedNoteSelection {
  readonly noteIds: readonly string[];
  readonly anchorId: string | null;
  /** One of the notes can't be found any more. Those that can are still shown as selected, and no edit touches them. */
  readonly lost: boolean;
}

export const SELECTION_STALE_MESSAGE = "The notes changed. Select them again.";

interface LatestResolution {
  readonly projection: ScriptProjection;
  readonly resolved: ResolvedNoteSelection;
}

const latest = new WeakMap<NoteSelection, LatestResolution>();

/** The same answer for the same selection and notes. What was selected in another clip isn't selected here. */
export function resolveNoteSelection(selection: NoteSelection, projection: ScriptProjection): ResolvedNoteSelection {
  const known = latest.get(selection);
  if (known?.projection === projection) return known.resolved;
  const resolved = lookUpSelection(selection, projection);
  latest.set(selection, { projection, resolved });
  return resolved;
}

function lookUpSelection({ addresses, anchor }: NoteSelection, projection: ScriptProjection): ResolvedNoteSelection {
  const byLine = noteByLine(projection);
  const noteIds = new Set<string>();
  let lost = false;
  for (const resolution of resolveOccurrences(addresses, projection.revision)) {
    const note = resolution.ok && byLine.get(resolution.line);
    if (note) noteIds.add(note.id);
    if (!resolution.ok && resolution.reason !== "entity-changed") lost = true;
  }
  const [foundAnchor] = anchor ? resolveOccurrences([anchor], projection.revision) : [];
  const anchorId = foundAnchor?.ok ? byLine.get(foundAnchor.line)?.id : undefined;
  const ids = [...noteIds];
  return { noteIds: ids, anchorId: anchorId && noteIds.has(anchorId) ? anchorId : (ids[0] ?? null), lost };
}

export function noteSelectionFromIds(
  projection: ScriptProjection,
  noteIds: readonly string[],
  anchorId: string | null,
): NoteSelection {
  if (noteIds.length === 0) return EMPTY_NOTE_SELECTION;
  return {
    addresses: addressesOfNoteIds(projection, noteIds),
    anchor: (anchorId && noteAddressesById(projection).get(anchorId)) || null,
  };
}

/** Where an edit has taken the lines of the old text. */
export interface LineMoves extends Pick<ScriptEdit, "keptLines"> {
  readonly lineAfter: (line: number) => number | undefined;
}

/** Where the addressed notes stand after an edit; those that it removed are left out. */
export function remapSelectionAddresses(
  addresses: readonly NoteAddress[],
  before: ScriptProjection,
  { keptLines, lineAfter }: LineMoves,
  after: ScriptProjection,
): readonly NoteAddress[] {
  const byLine = noteByLine(before);
  const lines = resolveOccurrences(addresses, before.revision).flatMap((resolution) => {
    const own = resolution.ok ? byLine.get(resolution.line)?.occurrence.line : undefined;
    const next = own === undefined ? undefined : lineAfter(keptLines.get(own) ?? own);
    return next === undefined ? [] : [next];
  });
  return occurrencesAtLines(after.revision, lines);
}
