import type { NoteOccurrence, ProjectedNote, ScriptRevision } from "../projectedNote.ts";

/** One note line of a script as it was: what an editor holds of a note, since the text may change at any time. */
export interface NoteAddress {
  readonly revision: ScriptRevision;
  readonly occurrence: NoteOccurrence;
}

/** With the notes of that very text. */
export function buildScriptRevision(
  entityId: string,
  source: string,
  notes: readonly Pick<ProjectedNote, "occurrence" | "collapsed">[],
): ScriptRevision {
  const occurrences = notes.map(({ occurrence }) => occurrence);
  for (const { collapsed } of notes) if (collapsed) occurrences.push(...collapsed);
  return { entityId, source, occurrences: occurrences.sort((a, b) => a.line - b.line) };
}

export function occurrencesAtLines(revision: ScriptRevision, lines: readonly number[]): readonly NoteAddress[] {
  const wanted = new Set(lines);
  return revision.occurrences.filter(({ line }) => wanted.has(line)).map((occurrence) => ({ revision, occurrence }));
}
