import { EMPTY_RAVOSCRIPT } from "@corvane/midi-shared";
import { DEFAULT_INSTRUMENT, type OperationOf, type TrackKind, type TrackRecord } from "@corvane/project-ops";
import { FIRST_VERSION } from "../../core/commands/previewClipPatch.ts";
import { projectTrackRecord } from "../../core/projection/projectedTrack.ts";
import type { InstrumentAssignment } from "../../read/parameters/instrumentChange.ts";

const LAST = Number.MAX_SAFE_INTEGER;

interface TrackCreation {
  readonly operation: OperationOf<"track.create">;
  /** As it is shown until the store has it. */
  readonly track: TrackRecord;
}

interface NewTrackFields {
  readonly name: string;
  readonly trackKind: TrackKind;
  readonly colorIndex: number;
  /** Without one it comes last. */
  readonly orderIndex?: number;
  /** Of a MIDI track. */
  readonly device?: InstrumentAssignment;
}

/** A track without clips. A MIDI track can be played at once. */
export function planTrackCreation(
  projectId: string,
  { name, trackKind, colorIndex, orderIndex, device = DEFAULT_INSTRUMENT }: NewTrackFields,
): TrackCreation {
  const fields = {
    id: crypto.randomUUID(),
    name,
    ravoscript: EMPTY_RAVOSCRIPT,
    colorIndex,
    effects: { insertOrder: [] },
    ...(trackKind === "audio" ? { trackKind } : device),
  };
  const record = { ...fields, version: FIRST_VERSION, orderIndex: orderIndex ?? LAST };
  return {
    operation: { type: "track.create", track: { ...fields, ...(orderIndex !== undefined && { orderIndex }) } },
    track: projectTrackRecord(projectId, { ...record, recordArmed: false, monitorEnabled: false }),
  };
}
