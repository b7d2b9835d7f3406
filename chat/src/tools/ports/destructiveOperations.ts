/*
 * Decides whether a list of project operations needs the user's consent, and words the question.
 * Two things count: deleting tracks, and changing the time signature while rewriting clips. The
 * same module holds what follows a refusal, as an error to throw and as a tool result, both with
 * one message.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";

/** Why a change needs the user's word, in the words of the question. */
export interface DestructiveOperationClassification {
  readonly kind: "track_delete" | "time_signature_clip_rewrite";
  readonly summary: string;
  /** A line for each thing that is lost or rewritten. */
  readonly details: readonly string[];
}

/** The project as it is before the change. */
interface NamedEntities {
  readonly tracks: ReadonlyMap<string, { readonly name: string }>;
  readonly clips: ReadonlyMap<string, { readonly name: string; readonly trackId: string }>;
}

/** Null for a change that the agent may make by itself. */
export function classifyDestructiveOperations(
  operations: readonly ProjectOperation[],
  readEntities: () => NamedEntities,
): DestructiveOperationClassification | null {
  // Looked for first: a deleted track needs consent whatever else is in the list.
  const trackIds = operations.flatMap((operation) => (operation.type === "track.delete" ? [operation.trackId] : []));
  if (trackIds.length > 0) {
    // The project is read just when there is something to ask, so harmless changes don't cost a
    // snapshot.
    const { tracks, clips } = readEntities();
    const clipsByTrack = Map.groupBy(clips.values(), ({ trackId }) => trackId);
    return {
      kind: "track_delete",
      summary: `Delete ${counted(trackIds, "track")}?`,
      details: trackIds.map((trackId) => {
        // An unknown track is called by its id. The agent run port relies on that: it passes empty
        // maps and gets lines such as "Delete track old", which it can compare without names.
        return `Delete track ${tracks.get(trackId)?.name ?? trackId}${describeClips(clipsByTrack.get(trackId))}`;
      }),
    };
  }

  const meterChange = operations.find(
    (operation) => operation.type === "project.update" && Object.hasOwn(operation.updates, "timeSignature"),
  );
  const clipIds = operations.flatMap((operation) => (rewritesClip(operation) ? [operation.clipId] : []));
  // Both parts are needed. A new time signature that rewrites no clip needs no question, nor does
  // new clip text under the old time signature.
  if (meterChange?.type !== "project.update" || clipIds.length === 0) return null;
  const { clips } = readEntities();
  return {
    kind: "time_signature_clip_rewrite",
    summary: `Change time signature and rewrite ${counted(clipIds, "existing clip")}?`,
    details: [
      `Set time signature to ${meterChange.updates.timeSignature || "the proposed value"}`,
      ...clipIds.map((clipId) => `Rewrite clip ${clips.get(clipId)?.name ?? clipId}`),
    ],
  };
}

/**
 * A clip update counts when it brings a text, even an empty one. A patch without ravoscript, such
 * as one for another field, doesn't.
 */
const rewritesClip = (
  operation: ProjectOperation,
): operation is Extract<ProjectOperation, { type: "clip.content.replace" | "clip.update" }> =>
  operation.type === "clip.content.replace" ||
  (operation.type === "clip.update" && operation.patch.ravoscript !== undefined);

const CLIPS_NAMED = 3;

/** What lies on a track may be out of view, and some of it the user's own. */
function describeClips(clips: readonly { readonly name: string }[] = []): string {
  // A track without clips has no group in the map, so the default list brings it here and the line
  // ends after the track's name.
  if (clips.length === 0) return "";
  const names = clips.slice(0, CLIPS_NAMED).map(({ name }) => name);
  // The count covers all clips even when the names are cut: four clips read "with 4 clips: Hook,
  // Verse, Take 1, …".
  return ` with ${counted(clips, "clip")}: ${names.join(", ")}${clips.length > CLIPS_NAMED ? ", …" : ""}`;
}

const counted = (items: readonly unknown[], noun: string): string =>
  `${items.length} ${noun}${items.length === 1 ? "" : "s"}`;

const REJECTED_MESSAGE = "Change rejected. No project changes were made.";

export class DestructiveOperationRejectedError extends Error {
  override readonly name = "DestructiveOperationRejectedError";

  constructor() {
    super(REJECTED_MESSAGE);
  }
}

export const isDestructiveOperationRejectedError = (error: unknown): error is DestructiveOperationRejectedError =>
  error instanceof DestructiveOperationRejectedError;

/**
 * Not retryable, because the same call would go against the user's answer. The ids are left out
 * when they are missing or empty.
 */
export const destructiveRejectedToolResult = (runId?: string, stepId?: string): ToolResultEnvelope => ({
  status: "failure",
  data: { mutated: false },
  ...(runId && { runId }),
  ...(stepId && { stepId }),
  affected: [],
  changes: [],
  warnings: [],
  error: { code: "DESTRUCTIVE_OPERATION_REJECTED", message: REJECTED_MESSAGE, retryable: false },
  revert: { supported: false, reason: "No project mutation was committed." },
});
