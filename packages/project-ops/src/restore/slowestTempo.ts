import { audioWindowLengthBeats, normalizeAudioProjectTempo, type ProjectTempo } from "../audioTime.ts";
import type { ProjectOperation } from "../operationForms.ts";
import { valuesEqual } from "../valueEqual.ts";

/** The slowest that a project can be set to. All that a faster tempo has laid over one another stood apart at this one. */
export const SLOWEST_TEMPO = 20;

/** An older project can have a tempo that no operation may set. */
export const canPassSlowestTempo = (tempo: ProjectTempo): boolean =>
  Number.isInteger(tempo ?? 0) && normalizeAudioProjectTempo(tempo) > SLOWEST_TEMPO;

/**
 * No operation can place a sound on another one, where a faster tempo would have laid it. So it takes its place while the
 * project is slow.
 */
export function atSlowestTempo(operations: readonly ProjectOperation[], tempo: ProjectTempo): ProjectOperation[] {
  const placed = operations.map((operation) => withLengthAtTempo(operation, tempo));
  return [setTempo(SLOWEST_TEMPO), ...placed, setTempo(tempo)];
}

/** The same operations where another tempo has been set since they were made: they go back to that one. */
export const backToTempo = (
  operations: readonly ProjectOperation[],
  tempo: ProjectTempo,
): readonly ProjectOperation[] =>
  areAtSlowestTempo(operations) ? atSlowestTempo(operations.slice(1, -1), tempo) : operations;

/** Whether they are what `atSlowestTempo` has made of others. */
export function areAtSlowestTempo(operations: readonly ProjectOperation[]): boolean {
  const back = operations.at(-1);
  const setsOnlyTempo = back?.type === "project.update" && Object.keys(back.updates).join() === "tempo";
  return operations.length > 2 && valuesEqual(operations[0], setTempo(SLOWEST_TEMPO)) && setsOnlyTempo;
}

const setTempo = (tempo: ProjectTempo): ProjectOperation => {
  return { type: "project.update", updates: { tempo: tempo ?? null } };
};

/** The engine works a sound's length out by itself. Others show what the operation says. */
function withLengthAtTempo(operation: ProjectOperation, tempo: ProjectTempo): ProjectOperation {
  if (operation.type === "clip.create" && operation.clip.audioState) {
    const lengthBeats = audioWindowLengthBeats(operation.clip.audioState, tempo);
    return { ...operation, clip: { ...operation.clip, lengthBeats } };
  }
  if (operation.type === "clip.update" && operation.patch.audioState) {
    const lengthBeats = audioWindowLengthBeats(operation.patch.audioState, tempo);
    return { ...operation, patch: { ...operation.patch, lengthBeats } };
  }
  return operation;
}
