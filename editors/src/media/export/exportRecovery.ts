/*
 * Checks an unknown value that tells what a failed rollback has left behind, and puts it into
 * words for the user. `parseExportRecovery` accepts all of it or nothing, and
 * `explainExportRecovery` takes its result as it is, undefined included.
 */
import type { MediaExportRecovery } from "@corvane/agent";
import { isRecord } from "@corvane/sound-catalog";

/**
 * Counts both lists together.
 */
const MAX_ENTRIES = 64;
const LONGEST_NAME = 512;

/** What an export that couldn't be undone has left in the user's folder. Undefined unless all of it can be shown. */
export function parseExportRecovery(value: unknown): MediaExportRecovery | undefined {
  // Anything that isn't a record becomes an empty one, so that its missing lists are turned down
  // by the next check.
  const { preservedOriginals, destinationsLeftInPlace } = isRecord(value) ? value : {};
  if (!Array.isArray(preservedOriginals) || !Array.isArray(destinationsLeftInPlace)) return undefined;
  if (preservedOriginals.length + destinationsLeftInPlace.length > MAX_ENTRIES) return undefined;
  const isReadable = preservedOriginals.every(isPreservedOriginal) && destinationsLeftInPlace.every(isSafeRelativeName);
  return isReadable ? { preservedOriginals, destinationsLeftInPlace } : undefined;
}

/**
 * The original has to be a plain name, while `keptAs` may lead through folders, as in
 * "kept/song.wav".
 */
const isPreservedOriginal = (value: unknown): boolean =>
  isRecord(value) &&
  isSafeRelativeName(value.fileName) &&
  !value.fileName.includes("/") &&
  isSafeRelativeName(value.keptAs);

/** A name below the folder that the user chose. */
const isSafeRelativeName = (value: unknown): value is string =>
  typeof value === "string" &&
  value.length > 0 &&
  value.length <= LONGEST_NAME &&
  !/[\\\0]|^\/|^[a-z]:/i.test(value) &&
  value.split("/").every((part) => part.trim() !== "" && part !== "." && part !== "..");

export function explainExportRecovery(recovery: MediaExportRecovery | undefined): string {
  if (!recovery) return "Export rollback was incomplete and may require recovery.";
  const { preservedOriginals, destinationsLeftInPlace: left } = recovery;
  const sentences = preservedOriginals.map(
    ({ fileName, keptAs }) =>
      `Your original ${fileName} was kept as ${keptAs}, in a hidden folder next to it. Rename it back to ${fileName} to restore it.`,
  );
  if (left.length > 0) {
    // Keeps both verbs in number with the files: "a.wav was left" but "a.wav, b.wav were left".
    const [were, they] = left.length === 1 ? ["was", "it was"] : ["were", "they were"];
    sentences.push(
      `${left.join(", ")} ${were} left in place because Corvane couldn't confirm ${they} written by this export.`,
    );
  }
  // Two empty lists pass the check above, and would otherwise leave the user with no hint at all.
  if (sentences.length === 0) sentences.push("It may require recovery.");
  return ["The export couldn't be fully undone.", ...sentences].join(" ");
}
