import { mergeNotes, normalizeHistoryMeter, notesWrittenBy, reencodeNotes, withNotes } from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import type { ProjectOperation } from "@corvane/project-ops";
import { getProjectReplica } from "../../../appState/projectReplica.ts";
import { sessionMetadata } from "../adoption/projectMetadata.ts";
import { acceptedSessionState, type ProjectSession } from "../projectSession.ts";

/** The texts that the user had before them when they edited, and the meter in which these were written. */
interface ShownTexts {
  readonly meter: string;
  readonly byClip: ReadonlyMap<string, string>;
}

/** Null when the operations write no notes. */
export function rememberShownTexts(
  session: ProjectSession,
  operations: readonly ProjectOperation[],
): ShownTexts | null {
  const metadata = sessionMetadata(session);
  const written = operations.flatMap((operation) => notesWrittenBy(operation) ?? []);
  // Whoever sets the meter has written the texts in the new one.
  if (!metadata || written.length === 0 || operations.some(setsMeter)) return null;
  const { clips } = getProjectReplica().entities;
  const byClip = written.flatMap(({ clipId }): [string, string][] => {
    const clip = clipId === undefined ? undefined : clips.get(clipId);
    return clip ? [[clip.id, clip.ravoscript]] : [];
  });
  return { meter: normalizeHistoryMeter(metadata.timeSignature), byClip: new Map(byClip) };
}

/**
 * The operations as they are to be applied now that it is their turn. An edit writes a clip's whole text: what the agent
 * wrote in the clip while the edit waited would be lost, and after a change of meter every note would move.
 */
export function carryTextsOver(
  session: ProjectSession,
  operations: readonly ProjectOperation[],
  shown: ShownTexts,
): readonly ProjectOperation[] {
  const accepted = acceptedSessionState(session);
  if (!accepted) return operations;
  const meter = normalizeHistoryMeter(accepted.metadata?.timeSignature);
  const inMeter = (text: string) =>
    meter === shown.meter ? text : normalizeRavoScript(reencodeNotes(text, shown.meter, meter), meter);
  const base = new Map(shown.byClip);
  const present = new Map(Array.from(base.keys(), (id) => [id, accepted.clips.get(id)?.ravoscript]));

  return operations.map((operation) => {
    const written = notesWrittenBy(operation);
    if (!written) return operation;
    const { clipId = "", text } = written;
    const [before, now] = [base.get(clipId), present.get(clipId)];
    const mine = inMeter(text);
    const carried = before === undefined || now === undefined ? mine : mergeNotes(inMeter(before), mine, now, meter);
    base.set(clipId, text);
    present.set(clipId, carried);
    return carried === text ? operation : withNotes(operation, carried);
  });
}

const setsMeter = (operation: ProjectOperation): boolean =>
  operation.type === "project.update" && operation.updates.timeSignature !== undefined;
