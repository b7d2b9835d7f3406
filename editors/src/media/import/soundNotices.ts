import type { AudioImportResult } from "@corvane/agent";
import { audioImportDurationWarning } from "@corvane/agent-contracts";

/** What the user should know of audio files that came together. What many have in common is said once. */
export function soundNotices(sounds: readonly AudioImportResult[]): readonly string[] {
  const mixed = sounds.filter(({ channels }) => channels > 2);
  const [long, others] = [new Set<string>(), new Set<string>()];
  for (const { durationSeconds, durationWarning } of sounds) {
    if (!durationWarning) continue;
    const isLong = durationWarning === audioImportDurationWarning(durationSeconds);
    (isLong ? long : others).add(durationWarning);
  }
  return [
    ...(mixed.length > 0 ? [mixedText(mixed)] : []),
    ...others,
    ...(long.size > 1
      ? ["Several of the files are long. They are preloaded for playback and may use much memory."]
      : long),
  ];
}

function mixedText(sounds: readonly AudioImportResult[]): string {
  const names = new Intl.ListFormat("en").format(sounds.map(({ clipName }) => `“${clipName}”`));
  const have = sounds.length === 1 ? `has ${sounds[0]!.channels}` : "have more than two";
  return `${names} ${have} channels, which play as one stereo mix. To mix them yourself, save each as a file of its own, then import those.`;
}
