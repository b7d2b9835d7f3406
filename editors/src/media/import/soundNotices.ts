import type { AudioImportResult } from "@corvane/agent";
import { audioImportDurationWarning } from "@corvane/agent-contracts";
import { detectKeyboardPlatform } from "@corvane/page/keyboard";
import { playsOtherSound } from "@corvane/page/project/read";
import type { TrackRecord } from "@corvane/project-ops";
import type { ReadImportFile } from "./buildImportPlan.ts";
import type { ImportLayout } from "./planImportPlacements.ts";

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

/**
 * Where notes play with another sound than their files name. MIDI files that follow each other on one track all play with
 * that which it has, or gets from the first. And where each part or file was to have a track of its own, the first has
 * still come onto the one that was pointed at.
 */
export function sharedSoundNotice(
  files: readonly ReadImportFile[],
  { stack }: ImportLayout,
  joined: TrackRecord | undefined,
): readonly string[] {
  const midi = files.filter((file) => file.kind === "midi");
  const first = midi.flatMap(({ parts }) => parts.slice(0, 1));
  const sounds = new Set(first.filter(({ ravoscript }) => ravoscript.trim()).map(({ device }) => device?.presetId));
  if (!stack && sounds.size > 1) {
    const key = detectKeyboardPlatform() === "mac" ? "⌘" : "Ctrl";
    return [
      `The MIDI files follow each other on one track, and all play with its sound. To give each a track and an instrument of its own, undo this, then hold ${key} while you drop them on a new track.`,
    ];
  }
  const [part] = first;
  const areApart = (stack && files.length > 1) || midi.some(({ parts }) => parts.length > 1);
  if (!part || !joined || !playsOtherSound(part, joined, areApart)) return [];
  return [
    `“${part.name}” has come onto “${joined.name}”, and plays with its sound. To give it its own, undo this, then import onto a new track.`,
  ];
}

/** Of what MIDI files name and nobody could download. The tracks keep what stands in, so that nothing else tells of it. */
export function standInNotice(lacking: ReadonlySet<string>): readonly string[] {
  if (lacking.size === 0) return [];
  const names = new Intl.ListFormat("en").format(lacking);
  return [
    `${names} couldn't be downloaded, so similar sounds play on tracks that had none of their own yet. Once downloads work again, choose them in the tracks' lists of sounds.`,
  ];
}

function mixedText(sounds: readonly AudioImportResult[]): string {
  const names = new Intl.ListFormat("en").format(sounds.map(({ clipName }) => `“${clipName}”`));
  const have = sounds.length === 1 ? `has ${sounds[0]!.channels}` : "have more than two";
  return `${names} ${have} channels, which play as one stereo mix. To mix them yourself, save each as a file of its own, then import those.`;
}
