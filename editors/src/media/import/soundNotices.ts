import type { AudioImportResult } from "@corvane/agent";

/** What the user should know of an audio file that was imported. */
export function soundNotices({ clipName, channels, durationWarning }: AudioImportResult): readonly string[] {
  const mixed = `“${clipName}” has ${channels} channels, which play as one stereo mix. To mix them yourself, save each as a file of its own, then import those.`;
  return [...(channels > 2 ? [mixed] : []), ...(durationWarning ? [durationWarning] : [])];
}
