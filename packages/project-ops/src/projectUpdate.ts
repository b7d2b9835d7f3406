/*
 * Applies one project.update operation to the working snapshot in place: first the stored fields
 * and the time, then, if a tempo was named, the audio clips. The ids of retimed clips are added to
 * those that the batch has touched so far.
 */
import { pickDefined } from "@corvane/sound-catalog";
import { retimeAudioClipToTempo } from "./audioClip.ts";
import type { OperationOf } from "./operationForms.ts";
import type { BatchIds, WorkingSnapshot } from "./workingSnapshot.ts";

type ProjectUpdates = OperationOf<"project.update">["updates"];

export function applyProjectUpdate(
  snapshot: WorkingSnapshot,
  updates: ProjectUpdates,
  now: () => string,
  ids: BatchIds,
): void {
  snapshot.project = { ...snapshot.project, ...storedValues(updates), updatedAt: now() };
  // Undefined means that the tempo wasn't named. A null tempo goes on, since clearing the tempo
  // can change the length of audio clips as well.
  if (updates.tempo === undefined) return;

  const before = snapshot.clips;
  snapshot.clips = before.map((clip) => retimeAudioClipToTempo(clip, updates.tempo));
  // A clip that keeps its timing comes back as the same object, so comparing identity at the same
  // index finds the retimed ones.
  const retimedIds = before.filter((clip, index) => clip !== snapshot.clips[index]).map(({ id }) => id);
  // An earlier operation of the batch may have listed a clip already, and its id must not be added
  // twice.
  const known = new Set(ids.affectedClipIds);
  ids.affectedClipIds.push(...retimedIds.filter((id) => !known.has(id)));
}

/** An empty key, scale or time signature means that there is none; a project can't be without a name. */
function storedValues({ name, key, scale, timeSignature, ...updates }: ProjectUpdates): ProjectUpdates {
  return pickDefined({
    ...updates,
    name: name || undefined,
    key: key === "" ? null : key,
    scale: scale === "" ? null : scale,
    timeSignature: timeSignature === "" ? null : timeSignature,
  });
}
