/*
 * Works out, for each clip, its notes, window and meter on either side of one or more mutations.
 * `mutationClipPreviews` reads one mutation into partial previews, and `combinedClipPreviews`
 * merges these over several, which must come oldest first. `withClipPreviewDefaults` runs after
 * the merging, because a gap once filled with null would pass for a known absence and hide what
 * another mutation tells. `turnClipPreviews` and `changedClipPreviews` then narrow the result to
 * clips whose text was touched.
 */
import type { AgentClipPreview, AgentMutationTurn, AgentTurnMutation } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";
import type { MeterChange, ReceiptMeters } from "./receiptMeters.ts";

/** A clip's notes on either side of a change; null where there were none. */
export interface ClipNotePreview extends Omit<AgentClipPreview, "beforeTimeSignature" | "afterTimeSignature"> {
  /**
   * Unlike the other fields, a meter has no default and stays undefined when neither the preview
   * nor the receipt's meters tell it.
   */
  readonly beforeTimeSignature?: string;
  readonly afterTimeSignature?: string;
}

/** What one change tells of a clip. A missing field says nothing, where null says that there was nothing. */
type PartialClipPreview = Partial<ClipNotePreview> & Pick<ClipNotePreview, "clipId">;

export type PreviewSide = "before" | "after";

export interface PreviewedMutation extends Pick<AgentTurnMutation, "changes"> {
  readonly clipPreviews: readonly PartialClipPreview[];
}

/**
 * The part of its text that a clip plays. `windowFields` builds the preview's keys from these
 * names, so each must match a `before…` and `after…` pair.
 */
const WINDOW_FIELDS = ["startBeat", "lengthBeats", "contentOffsetBeats"] as const;
type WindowField = (typeof WINDOW_FIELDS)[number];

/**
 * A value of another type, such as a number, doesn't count as blank.
 */
export const isBlankText = (value: unknown): boolean =>
  value === undefined || value === null || (typeof value === "string" && value.trim() === "");

/**
 * Stricter on type but looser on spaces than `isBlankText`: a text of spaces alone is kept.
 */
export const filledText = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined;

/** The clips that one mutation has touched, as it tells of them itself. */
export function mutationClipPreviews(
  { clipPreviews, changes }: PreviewedMutation,
  meters?: MeterChange,
): readonly PartialClipPreview[] {
  // Keyed by clip, so a given preview and several changes to one clip end up as a single entry, in
  // the order in which the clips first appear.
  const previews = new Map<string, PartialClipPreview>();
  const add = (preview: PartialClipPreview) =>
    previews.set(preview.clipId, laidOver(previews.get(preview.clipId), preview));
  // The given previews go in first, so that what the changes say is laid over them.
  for (const preview of clipPreviews) add(preview);
  for (const { path, before, after } of changes) {
    const [kind, clipId, field] = path.split(".");
    // Paths of tracks, lanes and the project tell nothing of a clip.
    if (kind !== "clips" || !clipId) continue;
    // `clips.c` carries whole records, while `clips.c.lengthBeats` carries the two values of one
    // field.
    const told = field === undefined ? wholeClip(before, after) : clipField(field, before, after);
    // Null means a field that a preview doesn't hold. A clip with no other change gets no entry.
    if (told) add({ clipId, ...told });
  }
  // A meter that the preview states itself goes before that of the receipt.
  return [...previews.values()].map((preview) => ({
    ...preview,
    beforeTimeSignature: preview.beforeTimeSignature ?? meters?.before,
    afterTimeSignature: preview.afterTimeSignature ?? meters?.after,
  }));
}

export const withClipPreviewDefaults = (preview: PartialClipPreview): ClipNotePreview => ({
  ...preview,
  trackId: preview.trackId ?? "",
  name: preview.name ?? "Clip",
  beforeRavoscript: preview.beforeRavoscript ?? null,
  afterRavoscript: preview.afterRavoscript ?? null,
  beforeStartBeat: preview.beforeStartBeat ?? null,
  afterStartBeat: preview.afterStartBeat ?? null,
  beforeLengthBeats: preview.beforeLengthBeats ?? null,
  afterLengthBeats: preview.afterLengthBeats ?? null,
  beforeContentOffsetBeats: preview.beforeContentOffsetBeats ?? null,
  afterContentOffsetBeats: preview.afterContentOffsetBeats ?? null,
});

/**
 * Texts are compared after the defaults, so a clip that only changed its length, with no text
 * known, has null on both sides and is left out.
 */
export const changedClipPreviews = (mutation: PreviewedMutation, meters?: MeterChange): readonly ClipNotePreview[] =>
  mutationClipPreviews(mutation, meters).map(withClipPreviewDefaults).filter(hasOtherNotes);

/** Each clip whose notes were touched, as it was before the first of the mutations and after the last. */
export function turnClipPreviews(
  turns: readonly Pick<AgentMutationTurn, "mutations">[],
  meters?: ReceiptMeters,
): readonly ClipNotePreview[] {
  // Turns come newest first and are turned round; the mutations within a turn keep their order.
  const mutations = turns.toReversed().flatMap((turn) => turn.mutations);
  // Each mutation is judged by itself, so a clip whose text was changed and later put back still
  // counts as touched. Only ids are needed here, so no meters are passed.
  const touched = new Set(mutations.flatMap((mutation) => changedClipPreviews(mutation).map(({ clipId }) => clipId)));
  return combinedClipPreviews(mutations, meters).filter(({ clipId }) => touched.has(clipId));
}

/** The same of every clip with notes, also of those that now show another part of them. */
export function combinedClipPreviews(
  mutations: readonly AgentTurnMutation[],
  meters?: ReceiptMeters,
): readonly ClipNotePreview[] {
  const previews = new Map<string, PartialClipPreview>();
  for (const mutation of mutations) {
    for (const preview of mutationClipPreviews(mutation, meters?.get(mutation.receiptReference))) {
      const earlier = previews.get(preview.clipId);
      // The first preview of a clip is kept as it is; each later one moves the `after` side on.
      previews.set(preview.clipId, earlier ? mergeClipPreviews(earlier, preview) : preview);
    }
  }
  // Clips with blank text on both sides, such as those of audio alone, have no notes to show.
  return [...previews.values()]
    .map(withClipPreviewDefaults)
    .filter(({ beforeRavoscript, afterRavoscript }) => !isBlankText(beforeRavoscript) || !isBlankText(afterRavoscript));
}

/**
 * An exact comparison: null and an empty string count as different.
 */
export const hasOtherNotes = ({ beforeRavoscript, afterRavoscript }: ClipNotePreview): boolean =>
  beforeRavoscript !== afterRavoscript;

/**
 * The later preview wins except for the `before` values that the earlier one knows. Lengths 12 → 4
 * and then 4 → 2 give 12 → 2. Where the earlier one is silent, the later `before` is taken.
 */
function mergeClipPreviews(earlier: PartialClipPreview, later: PartialClipPreview): PartialClipPreview {
  const { beforeRavoscript, beforeLengthBeats, beforeStartBeat, beforeContentOffsetBeats, beforeTimeSignature } =
    earlier;
  return {
    ...laidOver(earlier, later),
    ...given({ beforeRavoscript, beforeLengthBeats, beforeStartBeat, beforeContentOffsetBeats, beforeTimeSignature }),
  };
}

/** An empty name or track says nothing either. */
const laidOver = (preview: PartialClipPreview | undefined, next: PartialClipPreview): PartialClipPreview => ({
  ...preview,
  ...given({ ...next, trackId: next.trackId || undefined, name: next.name || undefined }),
  clipId: next.clipId,
});

/**
 * Drops undefined but keeps null and 0. Spreading an undefined field would wipe out the value
 * beneath it, whereas null is an answer and has to overwrite.
 */
const given = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>;

type ToldFields = Omit<PartialClipPreview, "clipId">;

function wholeClip(before: unknown, after: unknown): ToldFields {
  const [old, next] = [before, after].map((value) => (isRecord(value) ? value : undefined));
  const side = (value: unknown, record: Readonly<Record<string, unknown>> | undefined) => {
    // Tells three cases apart: null when the clip wasn't there on this side, the value when the
    // record has the field, and undefined when the side can't tell.
    const read = <Value>(field: string, readValue: (value: unknown) => Value) => {
      if (value === undefined) return null;
      return record && Object.hasOwn(record, field) ? readValue(record[field]) : undefined;
    };
    return { script: read("ravoscript", scriptOrNull), window: (field: WindowField) => read(field, numberOrNull) };
  };
  const [was, is] = [side(before, old), side(after, next)];
  // The new name and track go before the old ones, which serve for a deleted clip.
  return {
    trackId: filledText(next?.trackId) ?? filledText(old?.trackId),
    name: filledText(next?.name) ?? filledText(old?.name),
    beforeRavoscript: was.script,
    afterRavoscript: is.script,
    ...Object.assign({}, ...WINDOW_FIELDS.map((field) => windowFields(field, was.window(field), is.window(field)))),
  };
}

/**
 * A single field has both its values in the change, so a missing side is read as null and not as
 * unknown.
 */
function clipField(field: string, before: unknown, after: unknown): ToldFields | null {
  if (field === "ravoscript") {
    return { beforeRavoscript: scriptOrNull(before), afterRavoscript: scriptOrNull(after) };
  }
  // A preview has one name and one track for both sides, so the newer value is taken.
  if (field === "name" || field === "trackId") return { [field]: filledText(after) ?? filledText(before) };
  const windowField = WINDOW_FIELDS.find((each) => each === field);
  return windowField ? windowFields(windowField, numberOrNull(before), numberOrNull(after)) : null;
}

/**
 * `startBeat` becomes `beforeStartBeat` and `afterStartBeat`. The cast is needed because the keys
 * are computed.
 */
function windowFields(field: WindowField, before: number | null | undefined, after: number | null | undefined) {
  const name = field[0]!.toUpperCase() + field.slice(1);
  return { [`before${name}`]: before, [`after${name}`]: after } as ToldFields;
}

/**
 * Blank text becomes null, so a clip that was emptied and one without text look alike.
 */
const scriptOrNull = (value: unknown): string | null =>
  typeof value === "string" && !isBlankText(value) ? value : null;

const numberOrNull = (value: unknown): number | null => (typeof value === "number" ? value : null);
