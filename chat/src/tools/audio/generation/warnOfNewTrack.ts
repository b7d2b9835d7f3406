import type { ProjectMutationReceipt } from "@corvane/page/project/core";

/** None unless the sound's track was deleted while it was made. */
export function warnOfNewTrack({ ops }: ProjectMutationReceipt): readonly string[] {
  const created = ops.find((operation) => operation.type === "track.create")?.track;
  if (!created) return [];
  return [`Its track was deleted while it was made: it is on the new track "${created.name}" now. Tell the user.`];
}
