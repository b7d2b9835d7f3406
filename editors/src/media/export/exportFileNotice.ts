/**
 * Turns what is known about written files into one notice for the user, or none if there is
 * nothing to say. Each kind of trouble has a function that answers a sentence or undefined, and
 * `exportFileNotice` joins the sentences it gets. A single file is described in detail, several
 * are counted and named.
 */
export interface ExportedFile {
  readonly fileName: string;
  /**
   * May be missing. Such a file counts as not clipped and takes no part in the peak.
   */
  readonly levels?: { readonly peakDbfs: number; readonly clippedSamples: number };
  readonly isSilent?: true;
  readonly tailWasCut?: true;
}

interface ExportFileNotice {
  readonly type: "warn" | "info";
  readonly detail: string;
}

/** What the user should hear about files that were written: that they clip, end too early, or hold nothing. */
export function exportFileNotice(files: readonly ExportedFile[]): ExportFileNotice | undefined {
  const clipping = clippingText(files);
  const tails = tailText(files);
  const silence = silenceText(files);
  // The milder peak warning has its turn only if no file has clipped.
  const detail = [clipping ?? peakWarning(files), tails, silence].filter(Boolean).join(" ");
  // With nothing but a peak warning the notice is an "info". Any of the other three makes it a
  // "warn".
  return detail ? { type: clipping || tails || silence ? "warn" : "info", detail } : undefined;
}

function clippingText(files: readonly ExportedFile[]): string | undefined {
  const clipped = files.filter(hasClipped);
  const [first] = clipped;
  if (!first?.levels) return undefined;
  if (files.length > 1) return `Clipping in ${clipped.length} of ${files.length} files: ${nameList(clipped)}.`;
  const { peakDbfs, clippedSamples } = first.levels;
  const samples = `${clippedSamples.toLocaleString("en-US")} sample${clippedSamples === 1 ? "" : "s"}`;
  return `It clipped: peaks reach ${peakText(peakDbfs)} (${samples}).`;
}

function tailText(files: readonly ExportedFile[]): string | undefined {
  const cut = files.filter(({ tailWasCut }) => tailWasCut);
  if (cut.length === 0) return undefined;
  return files.length > 1
    ? `Effect tails were still ringing at the 60 second limit in ${cut.length} of ${files.length} files: ${nameList(cut)}.`
    : "An effect tail was still ringing at the 60 second limit, so the end of the file is cut off.";
}

function silenceText(files: readonly ExportedFile[]): string | undefined {
  const silent = files.filter(({ isSilent }) => isSilent);
  if (silent.length === 0) return undefined;
  return files.length > 1
    ? `Silence in ${silent.length} of ${files.length} files: ${nameList(silent)}.`
    : "It is silent: look at what is muted, soloed or turned down.";
}

export const hasClipped = ({ levels }: ExportedFile): boolean => (levels?.clippedSamples ?? 0) > 0;

/** A floating-point file can hold more than a sound card can play. */
function peakWarning(files: readonly ExportedFile[]): string | undefined {
  // Files without levels count as minus infinity, and so does an empty list, so neither can lead
  // to a warning.
  const peak = Math.max(...files.map(({ levels }) => levels?.peakDbfs ?? Number.NEGATIVE_INFINITY));
  return peak > 0 ? `Peaks reach ${peakText(peak)}, so it may clip when played back.` : undefined;
}

function peakText(peakDb: number): string {
  // Rounded before the sign is chosen, so that the plus fits the number shown: 1.26 becomes "+1.3
  // dB", and 0.04 becomes "0.0 dB" without a plus.
  const rounded = Math.round(peakDb * 10) / 10;
  return `${rounded > 0 ? "+" : ""}${rounded.toFixed(1)} dB`;
}

const LISTED_FILES = 3;

function nameList(files: readonly ExportedFile[]): string {
  const names = files
    .slice(0, LISTED_FILES)
    .map(({ fileName }) => fileName)
    .join(", ");
  // Five files give the first three names "and 2 more".
  return files.length > LISTED_FILES ? `${names} and ${files.length - LISTED_FILES} more` : names;
}
