import type { ProjectMutationReceipt } from "@corvane/page/project/core";

/** There is one only if the sound's track was deleted while it was made. */
export const newTrackOf = ({ ops }: ProjectMutationReceipt) =>
  ops.find((operation) => operation.type === "track.create")?.track;

export function warnOfNewTrack(receipt: ProjectMutationReceipt): readonly string[] {
  const created = newTrackOf(receipt);
  if (!created) return [];
  return [`Its track was deleted while it was made: it is on the new track "${created.name}" now. Tell the user.`];
}
