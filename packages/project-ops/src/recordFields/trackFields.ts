import { trackEffectsSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import { wholeFromZero } from "../fields.ts";
import { automationRecordingModeSchema, deviceKindSchema } from "../identifiers.ts";
import { trackInstrumentSourceSchema } from "../instrumentSourceForm.ts";
import type { TrackRecord } from "../records.ts";
import {
  always,
  type ContentField,
  contentFields,
  contentOf,
  type FieldRole,
  type FieldTable,
  filledText,
} from "./fieldTable.ts";
import { PROPOSAL_FIELDS } from "./proposalFields.ts";

interface TrackField extends ContentField {
  /**
   * Which operations take the field back: those for devices, effects and the automation mode, "order" for a change of
   * place, and otherwise "track.update".
   */
  readonly restoredBy?: "device" | "effects" | "automationMode" | "order";
}

export const TRACK_FIELDS = {
  id: "identity",
  projectId: "identity",
  name: always(filledText),
  instrumentId: { create: filledText, update: filledText.nullable(), group: "device", restoredBy: "device" },
  presetId: { create: filledText, update: filledText.nullable(), group: "device", restoredBy: "device" },
  deviceKind: { ...always(deviceKindSchema), group: "device", restoredBy: "device" },
  trackKind: "own",
  instrumentSource: { ...always(trackInstrumentSourceSchema), restoredBy: "device" },
  effects: { ...always(trackEffectsSchema), restoredBy: "effects" },
  automationMode: { ...always(automationRecordingModeSchema), restoredBy: "automationMode" },
  colorIndex: always(wholeFromZero),
  volume: { update: z.number() },
  pan: { update: z.number().min(-1).max(1) },
  muted: { update: z.boolean() },
  solo: { update: z.boolean() },
  orderIndex: { ...always(wholeFromZero), restoredBy: "order" },
  recordArmed: always(z.boolean()),
  monitorEnabled: always(z.boolean()),
  ravoscript: "own",
  version: "clock",
  ...PROPOSAL_FIELDS,
} as const satisfies FieldTable<TrackRecord, TrackField>;

/** What a track is made of, but for its kind. */
export const TRACK_CONTENT = contentFields(TRACK_FIELDS);

/** The fields that one kind of operations takes back; without a kind, those of "track.update". */
export function trackFieldsRestoredBy(kind?: TrackField["restoredBy"]): readonly (keyof TrackRecord)[] {
  const fields = contentOf(TRACK_FIELDS) as readonly (readonly [keyof TrackRecord, TrackField])[];
  return fields.filter(([, { restoredBy }]) => restoredBy === kind).map(([field]) => field);
}

/** The fields that a track may lack, and that "track.update" takes back. */
export type UndoneByUpdate = {
  [Field in keyof typeof TRACK_FIELDS]: (typeof TRACK_FIELDS)[Field] extends FieldRole | { readonly restoredBy: string }
    ? never
    : undefined extends TrackRecord[Field]
      ? Field
      : never;
}[keyof typeof TRACK_FIELDS];
