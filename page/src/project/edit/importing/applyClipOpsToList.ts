import { type ClipRecord, nextEntityVersion, type ProjectOperation } from "@corvane/project-ops";
import { FIRST_VERSION } from "../../core/commands/previewClipPatch.ts";

/** The clips as they will be after the operations. */
export function applyClipOpsToList(
  clips: readonly ClipRecord[],
  operations: readonly ProjectOperation[],
): readonly ClipRecord[] {
  return operations.reduce(applyClipOp, clips);
}

function applyClipOp(clips: readonly ClipRecord[], operation: ProjectOperation): readonly ClipRecord[] {
  switch (operation.type) {
    case "clip.delete":
      return clips.filter(({ id }) => id !== operation.clipId);
    case "clip.update": {
      const { trackId, name, ravoscript, startBeat, lengthBeats, contentOffsetBeats, audioState } = operation.patch;
      return clips.map((clip) =>
        clip.id === operation.clipId
          ? {
              ...clip,
              trackId: trackId ?? clip.trackId,
              name: name ?? clip.name,
              ravoscript: ravoscript ?? clip.ravoscript,
              startBeat: startBeat ?? clip.startBeat,
              lengthBeats: lengthBeats ?? clip.lengthBeats,
              contentOffsetBeats: contentOffsetBeats ?? clip.contentOffsetBeats,
              audioState: audioState === undefined ? clip.audioState : audioState,
              version: nextEntityVersion(clip.version),
            }
          : clip,
      );
    }
    case "clip.create": {
      const { name = "", ravoscript = "", asset = null, audioState = null } = operation.clip;
      const { startBeat = 0, lengthBeats = 0, contentOffsetBeats = 0 } = operation.clip;
      const place = { startBeat, lengthBeats, contentOffsetBeats };
      const created = { ...operation.clip, name, ravoscript, ...place, asset, audioState, version: FIRST_VERSION };
      return [...clips, created];
    }
    default:
      return clips;
  }
}
