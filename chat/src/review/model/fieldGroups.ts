/*
 * Turns the raw changes of a mutation into titled groups of readable lines, one group for each
 * track, clip, lane or the project. `buildFieldGroups` first gathers what needs the whole list,
 * then takes the changes in order: `readEntityChange` finds the entity, and `wholeEntityDiff` or
 * `fieldDiffs` makes the lines. `fieldDiffs` calls itself for nested records until it reaches
 * single values. The gathered context is passed down and only read; the groups are collected by
 * entity reference.
 */
import { formatPresetLabel } from "@corvane/editors/instruments";
import { DEFAULT_TRACK_VOLUME } from "@corvane/page/project/read";
import { type NormalizedChange, type TrackRecord, valuesEqual, withTrackDefaults } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import type { EntityNames } from "./changeGroups.ts";
import {
  type ClipNotePreview,
  changedClipPreviews,
  filledText,
  isBlankText,
  type PreviewedMutation,
} from "./clipPreviews.ts";
import { automationLaneTitle, enabledEffectLabels, fieldLabel, fieldPathLabel } from "./fieldLabels.ts";
import {
  automationPointDiffs,
  type EntityKind,
  formatBarBeatLabel,
  formatFieldValue,
  NO_VALUE,
  type PointDiff,
  type ValueContext,
} from "./fieldValues.ts";

/**
 * `path` is the raw path of the value, while both sides are texts ready to be shown.
 */
export interface FieldDiff {
  readonly path: string;
  readonly label: string;
  readonly before: string;
  readonly after: string;
  /** Of automation points, each that is different. */
  readonly pointDiffs?: readonly PointDiff[];
}

/** What changed of one entity, as people read it. */
export interface FieldGroup {
  /** `"track:7"`, or `"project"` */
  readonly reference: string;
  readonly title: string;
  readonly kind: EntityKind;
  /**
   * Missing when the entity was there before and after and only its fields changed.
   */
  readonly status?: "added" | "removed";
  readonly fields: readonly FieldDiff[];
}

/**
 * Maps the first segment of a path to a kind. A root that isn't listed here is read as the
 * project.
 */
const KINDS: Readonly<Record<string, EntityKind>> = {
  tracks: "track",
  clips: "clip",
  automationLanes: "automation_lane",
};

/**
 * Bookkeeping keys, which are hidden at whatever depth they occur.
 */
const IGNORED_DIFF_KEYS = new Set(["id", "version", "revision", "updatedAt", "createdAt"]);

/** Of an entity's own fields, those that people know. */
const DIFF_FIELDS_BY_KIND: Readonly<Record<EntityKind, ReadonlySet<string>>> = {
  track: new Set([
    ...["name", "presetId", "instrumentId", "volume", "pan", "muted", "solo", "effects"],
    ...["instrumentSource", "automationMode", "orderIndex", "colorIndex"],
  ]),
  clip: new Set(["name", "trackId", "ravoscript", "startBeat", "lengthBeats", "contentOffsetBeats", "audioState"]),
  automation_lane: new Set(["points", "enabled"]),
  project: new Set([
    ...["name", "description", "tags", "tempo", "bpm", "key", "scale", "timeSignature"],
    ...["loopStart", "loopEnd", "loopEnabled", "masterVolumeDb", "quantization"],
  ]),
};

/** A change with the entity that it concerns. */
interface EntityChange extends NormalizedChange {
  readonly kind: EntityKind;
  /**
   * Empty for the project, which has no id in its paths.
   */
  readonly id: string;
  readonly reference: string;
  /** The entity's field and what lies in it; empty when the whole entity came or went. */
  readonly fieldPath: readonly string[];
}

interface Diffing extends ValueContext {
  readonly changes: readonly NormalizedChange[];
  readonly previewsByClip: ReadonlyMap<string, ClipNotePreview>;
  /**
   * Lets an empty clip go unmentioned when the track it lies on is new as well.
   */
  readonly createdTrackIds: ReadonlySet<string>;
}

/** The clips whose notes are drawn are given: their text needs no line of its own. */
export function buildFieldGroups(
  mutation: PreviewedMutation,
  names: EntityNames = new Map(),
  clipPreviews: readonly ClipNotePreview[] = changedClipPreviews(mutation),
  meter?: string,
): readonly FieldGroup[] {
  const { changes } = mutation;
  // Gathered before the loop, so a clip's change can see a new track or a new name that comes
  // later in the list.
  const diffing: Diffing = {
    changes,
    names,
    meter,
    previewsByClip: new Map(clipPreviews.map((preview) => [preview.clipId, preview])),
    createdTrackIds: new Set(changes.flatMap(createdTrackId)),
  };
  const groups = new Map<string, FieldGroup>();
  for (const change of changes) {
    // This path has no second segment, so its field path would be empty and the check of ignored
    // keys wouldn't catch it.
    if (change.path === "revision") continue;
    const entityChange = readEntityChange(change);
    const { kind, reference, fieldPath } = entityChange;
    // The project never comes or goes. A change at `project` itself is opened field by field.
    const isWhole = fieldPath.length === 0 && kind !== "project";
    const found = isWhole ? wholeEntityDiff(entityChange, diffing) : { fields: fieldDiffs(entityChange, diffing) };
    // The title is settled by the change that opens the group; later changes only add lines and
    // perhaps a status.
    const group = groups.get(reference) ?? { reference, kind, title: titleOf(entityChange, diffing), fields: [] };
    const fields = [...group.fields, ...(found?.fields ?? [])];
    // A deleted entity has no lines and must still be kept. A field change that gives no lines,
    // such as a volume set to its usual value, opens no group.
    if (found && (isWhole || fields.length > 0)) groups.set(reference, { ...group, ...found, fields });
  }
  return [...groups.values()];
}

/**
 * Gives a list of one or none, to suit `flatMap`. Only a whole track with an undefined `before`
 * counts as created.
 */
function createdTrackId({ path, before }: NormalizedChange): readonly string[] {
  const [kind, id, ...rest] = path.split(".");
  return kind === "tracks" && id && rest.length === 0 && before === undefined ? [id] : [];
}

function readEntityChange(change: NormalizedChange): EntityChange {
  const [root = "", id = "", ...rest] = change.path.split(".");
  // The own-key check keeps inherited names such as `constructor` from being taken for a kind.
  const kind = Object.hasOwn(KINDS, root) ? KINDS[root]! : "project";
  if (kind !== "project") return { ...change, kind, id, reference: `${kind}:${id}`, fieldPath: rest };
  // In `project.tempo` the second segment is already the field, so it moves from `id` to the front
  // of `fieldPath`. Filtering drops it when the path is just `project`.
  return { ...change, kind, id: "", reference: "project", fieldPath: [id, ...rest].filter(Boolean) };
}

/**
 * The newer record is preferred; the old one serves for something that was deleted.
 */
const recordOfChange = ({ before, after }: NormalizedChange): Record<string, unknown> | undefined =>
  [after, before].find(isRecord);

/**
 * Tries a rename in the same mutation, then the entity's own record, the clip's preview and the
 * known names. A general title comes last, taken for a lane from its target where that is known.
 */
function titleOf(change: EntityChange, { changes, names, previewsByClip }: Diffing): string {
  const { kind, id, reference, fieldPath, path } = change;
  const record = recordOfChange(change);
  const namePath = `${path.split(".")[0]}.${id}.name`;
  const rename = changes.find((each) => each.path === namePath);
  // Falls back to the old name when the change took the name away.
  const ownName = rename ? (rename.after ?? rename.before) : undefined;
  // Below the entity, a record is a part such as an effect, and its name isn't that of the entity.
  const name = ownName ?? (fieldPath.length === 0 ? record?.name : undefined);
  if (typeof name === "string") return name;
  const known = (kind === "clip" && previewsByClip.get(id)?.name) || names.get(reference);
  if (known) return known;
  return kind === "automation_lane" ? automationLaneTitle(record?.target) : fieldLabel(kind);
}

/** Null for what is shown elsewhere, or not at all. */
function wholeEntityDiff(change: EntityChange, diffing: Diffing): Pick<FieldGroup, "status" | "fields"> | null {
  const { kind, id, path, before, after } = change;
  const record = recordOfChange(change);
  if (kind === "clip") {
    // The drawn preview already shows this clip.
    if (diffing.previewsByClip.has(id)) return null;
    const isOnNewTrack = typeof record?.trackId === "string" && diffing.createdTrackIds.has(record.trackId);
    // A clip with neither notes nor an audio asset tells nothing beyond the new track itself.
    if (isOnNewTrack && !record.asset && isBlankText(record.ravoscript)) return null;
  }
  const [isGone, isNew] = [isAbsent(after), isAbsent(before)];
  // Something made and deleted within one group has lost both sides when the changes were
  // combined, so nothing remains to be told.
  if (isGone && isNew) return null;
  if (isGone) return { status: "removed", fields: [] };
  return { status: "added", fields: record ? addedEntityFields(kind, path, record, diffing) : [] };
}

const isAbsent = (value: unknown): boolean => value === undefined || value === null;

/** What one wants to know of something new. */
export function addedEntityFields(
  kind: EntityKind,
  path: string,
  record: Readonly<Record<string, unknown>>,
  context: ValueContext,
): readonly FieldDiff[] {
  // Null, undefined and an empty text all give no line, so callers can pass a missing value
  // straight in.
  const field = (key: string, after: string | null | undefined): readonly FieldDiff[] =>
    after ? [{ path: `${path}.${key}`, label: fieldLabel(key), before: NO_VALUE, after }] : [];
  const text = (key: string) => formatFieldValue(record[key], key, kind, context);
  // True for a number other than the usual one. Without `usual` each number counts, so a clip that
  // starts at beat 0 still gets its line.
  const number = (key: string, usual?: number) => typeof record[key] === "number" && record[key] !== usual;
  if (kind === "track") {
    // Preset and instrument share one line, with the preset first. Levels and switches are named
    // only where they differ from the usual: a pan of 0 or a track that isn't muted adds nothing.
    return [
      ...field("presetId", formatPresetLabel(filledText(record.presetId) ?? filledText(record.instrumentId))),
      ...field("volume", number("volume", DEFAULT_TRACK_VOLUME) ? text("volume") : null),
      ...field("pan", number("pan", 0) ? text("pan") : null),
      ...field("muted", record.muted === true ? "On" : null),
      ...field("solo", record.solo === true ? "On" : null),
      ...field("effects", enabledEffectLabels(record.effects).join(", ")),
    ];
  }
  if (kind === "clip") {
    const start = number("startBeat") ? formatBarBeatLabel(record.startBeat as number, context.meter) : null;
    return [...field("startBeat", start), ...field("lengthBeats", number("lengthBeats") ? text("lengthBeats") : null)];
  }
  if (kind !== "automation_lane" || !Array.isArray(record.points)) return [];
  const { length } = record.points;
  return field("points", length === 1 ? "1 point" : `${length} points`);
}

/** What a track plays at as long as nobody has set it. */
const UNTOUCHED_TRACK: Readonly<Record<string, unknown>> = { ...withTrackDefaults({} as TrackRecord) };

/**
 * Gives a line for each single value that differs. A record is split into its keys, so one change
 * to `effects` can yield several lines with longer paths.
 */
function fieldDiffs(change: EntityChange, diffing: Diffing): readonly FieldDiff[] {
  const { kind, id, path, fieldPath, before, after } = change;
  const key = fieldPath.at(-1) ?? "";
  const isOwnField = fieldPath.length === 1;
  // The list of known fields applies to the first level only; deeper keys pass unless they end in
  // `Id`. So `presetId` on a track is shown while `effects.sampleId` is not. Clip text is hidden
  // only when its notes are drawn.
  const isHidden =
    IGNORED_DIFF_KEYS.has(key) ||
    key.startsWith("provisional") ||
    (isOwnField && !DIFF_FIELDS_BY_KIND[kind].has(key)) ||
    (fieldPath.length > 1 && key.endsWith("Id")) ||
    (key === "ravoscript" && diffing.previewsByClip.has(id));
  // A level that was set and put back has a value now, and is as it was.
  const usual = isOwnField && kind === "track" ? UNTOUCHED_TRACK[key] : undefined;
  // The usual value stands in for a missing side, so undefined → the default volume counts as no
  // change.
  if (isHidden || valuesEqual(before ?? usual, after ?? usual)) return [];
  const [old, next] = [before, after].map((value) => (isRecord(value) ? value : undefined));
  // A record on one side is enough: if an effect is new, each of its keys is compared with
  // undefined. The keys of both sides are joined, so those that were removed are seen too.
  if (old || next) {
    return [...new Set([...Object.keys(old ?? {}), ...Object.keys(next ?? {})])].flatMap((inner) =>
      fieldDiffs(
        {
          ...change,
          path: `${path}.${inner}`,
          fieldPath: [...fieldPath, inner],
          before: old?.[inner],
          after: next?.[inner],
        },
        diffing,
      ),
    );
  }
  const pointDiffs = key === "points" ? automationPointDiffs(before, after, diffing.meter) : [];
  // Shows the usual value where a side is missing, so an untouched volume reads "0 dB". The kind
  // is given for the entity's own fields only, since a nested key of the same name may mean
  // something else.
  const text = (value: unknown) => formatFieldValue(value ?? usual, key, isOwnField ? kind : null, diffing);
  return [
    {
      path,
      label: fieldPathLabel(fieldPath),
      before: text(before),
      after: text(after),
      ...(pointDiffs.length > 0 && { pointDiffs }),
    },
  ];
}
