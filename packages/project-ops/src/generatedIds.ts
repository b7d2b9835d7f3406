import type { OperationOf, ProjectOperation } from "./operationForms.ts";
import { isAudioTrack } from "./trackKind.ts";

/**
 * The operations with every id that applying them would make up. Only these are stored, so that each later replay
 * meets the same tracks and clips.
 */
export function materializeGeneratedIds(
  operations: readonly ProjectOperation[],
  generateId: () => string = () => crypto.randomUUID(),
): ProjectOperation[] {
  return operations.map((operation) => {
    if (operation.type !== "track.create") return operation;
    const { track } = operation;
    const lacksClipId = !track.initialClipId && !isAudioTrack(track) && trackCreateSeedsInitialClip(track);
    if (track.id && !lacksClipId) return operation;
    const id = track.id ?? generateId();
    return { ...operation, track: { ...track, id, ...(lacksClipId && { initialClipId: generateId() }) } };
  });
}

/** Whether a new MIDI track starts with a clip. */
export function trackCreateSeedsInitialClip(track: OperationOf<"track.create">["track"]): boolean {
  return Boolean(track.initialClipId || track.initialClipLengthBars || track.ravoscript?.trim());
}
