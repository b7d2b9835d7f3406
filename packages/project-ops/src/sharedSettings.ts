import type { ProjectOperation } from "./operationForms.ts";
import type { ClipRecord, TrackRecord } from "./records.ts";

/**
 * The fields with several settings in one, in which several people may work. No operation sets a single drum pad, or the
 * fade of an audio clip: it comes with all that the track or the clip had beside it.
 */
export type SharedSettings = Pick<TrackRecord, "instrumentSource" | "effects"> & Pick<ClipRecord, "audioState">;

export const sharedSettingsOf = ({ instrumentSource, effects, audioState }: SharedSettings): SharedSettings => ({
  instrumentSource,
  effects,
  audioState: audioState ?? undefined,
});

interface WrittenSettings {
  /** Of the track or clip. */
  readonly id: string;
  readonly fields: readonly (keyof SharedSettings)[];
}

/** The shared settings that the operation writes whole. */
export function settingsWrittenBy(op: ProjectOperation): WrittenSettings | undefined {
  switch (op.type) {
    case "device.clearPatch":
      return { id: op.trackId, fields: ["instrumentSource"] };
    case "track.update": {
      const fields = (["instrumentSource", "effects"] as const).filter((field) => op.updates[field]);
      return fields.length > 0 ? { id: op.trackId, fields } : undefined;
    }
    case "clip.update":
      return op.patch.audioState ? { id: op.clipId, fields: ["audioState"] } : undefined;
    default:
      return undefined;
  }
}
