import type { EntityNames } from "./changeGroups.ts";
import {
  type ClipNotePreview,
  changedClipPreviews,
  hasOtherNotes,
  mutationClipPreviews,
  withClipPreviewDefaults,
} from "./clipPreviews.ts";
import type { CombinedMutation } from "./combineGroupMutations.ts";
import { buildFieldGroups, type FieldGroup } from "./fieldGroups.ts";
import { countNoteChanges } from "./previewNotes.ts";
import type { MeterChange } from "./receiptMeters.ts";

/** What is shown of a change group. */
export interface ChangeGroupView {
  /** The clips whose notes changed. */
  readonly clipPreviews: readonly ClipNotePreview[];
  readonly fieldGroups: readonly FieldGroup[];
  readonly hasMidi: boolean;
  /** Short phrases, such as `"Notes +3 −1"`. */
  readonly summary: readonly string[];
}

const ADDED_ENTITY_KIND_LABELS: Readonly<Record<FieldGroup["kind"], string>> = {
  track: "track",
  clip: "clip",
  automation_lane: "automation",
  project: "project",
};

export function buildChangeGroupView(
  mutation: CombinedMutation,
  names: EntityNames,
  meters?: MeterChange,
): ChangeGroupView {
  const clipPreviews = changedClipPreviews(mutation, meters);
  const fieldGroups = buildFieldGroups(mutation, names, clipPreviews, meters?.after);
  return {
    clipPreviews,
    fieldGroups,
    hasMidi: clipPreviews.length > 0,
    summary: summarizeGroupChanges(mutationClipPreviews(mutation, meters).map(withClipPreviewDefaults), fieldGroups),
  };
}

/** What came and went stands first. */
export function summarizeGroupChanges(
  clipPreviews: readonly ClipNotePreview[],
  fieldGroups: readonly FieldGroup[],
): readonly string[] {
  const phrases = summarizeNotes(clipPreviews);
  const settings: ChangedSetting[] = [];
  for (const { status, kind, title, fields } of fieldGroups) {
    if (status) {
      phrases.unshift(`${status === "added" ? "New" : "Removed"} ${ADDED_ENTITY_KIND_LABELS[kind]}`);
    } else if (fields.some(({ pointDiffs }) => pointDiffs)) {
      phrases.push(title);
    } else {
      settings.push(...fields.map(({ label, after }) => ({ kind, title, label: shortLabel(label), after })));
    }
  }
  phrases.push(...summarizeSettings(settings));
  return phrases.length > 0 ? countRepeated(phrases) : ["Other changes"];
}

/** Two are read at a glance; more would push what follows out of the line. */
const countRepeated = (phrases: readonly string[]): readonly string[] =>
  Array.from(Map.groupBy(phrases, (phrase) => phrase)).flatMap(([phrase, same]) =>
    same.length > 2 ? `${phrase} ×${same.length}` : same,
  );

interface ChangedSetting {
  readonly kind: FieldGroup["kind"];
  /** Of the entity that has it. */
  readonly title: string;
  readonly label: string;
  readonly after: string;
}

/** What several clips or tracks have got alike is said once, with their number; where they differ, each is named. */
function summarizeSettings(settings: readonly ChangedSetting[]): readonly string[] {
  const byLabel = Map.groupBy(settings, ({ kind, label }) => `${kind} ${label}`);
  return [...byLabel.values()].flatMap((alike) => {
    const byValue = [...Map.groupBy(alike, ({ after }) => after).values()];
    return byValue.map((same) => {
      const [{ kind, title, label, after }] = same as [ChangedSetting];
      if (same.length > 1) return `${label} ${after} in ${same.length} ${kind === "automation_lane" ? "lane" : kind}s`;
      return byValue.length > 1 ? `${title}: ${label} ${after}` : `${label} ${after}`;
    });
  });
}

function summarizeNotes(previews: readonly ClipNotePreview[]): string[] {
  const written = previews.filter(hasOtherNotes);
  if (written.length === 0) return [];
  const { added, removed } = countNoteChanges(previews);
  if (added > 0 || removed > 0) {
    return [["Notes", added > 0 && `+${added}`, removed > 0 && `−${removed}`].filter(Boolean).join(" ")];
  }
  const isSplit = written.every(({ beforeRavoscript, afterRavoscript }) => !beforeRavoscript || !afterRavoscript);
  return isSplit ? [] : ["Notes edited"];
}

/** A track has one sound and a clip one recording, but several effects: `"Sound · Attack"` is said as `"Attack"`. */
const shortLabel = (label: string): string => label.replace(/^(Sound|Audio) · /, "").replaceAll(" · ", " ");
