import { AUDIO_FILE_EXTENSIONS } from "@corvane/agent-contracts";

export const MEDIA_ERROR_MESSAGE_MAX_CHARS = 200;

const NO_TEXT = "Media request failed";

const START = String.raw`[A-Za-z]:\\|\\\\|/(?:Users|home|tmp|var|private|opt|mnt|Volumes|usr|etc)/`;
/** An apostrophe inside a word ends no path. */
const WORD = String.raw`(?:[^\s"'${"`"}]|(?<=\w)'(?=\w))*`;
/** Folders may have blanks in their names: the path goes on while a later word has a separator, but doesn't begin another. */
const PLAIN = String.raw`[^\s"'${"`"}/\\]+`;
const REST = String.raw`${WORD}(?:\s+(?!${START})(?:${PLAIN}\s+(?!${START}))*${PLAIN}[/\\]${WORD})*`;

const QUOTED_PATH = new RegExp(String.raw`(["'${"`"}])(?:${START})(?:(?!\1).)*(?=\1)`, "g");
const PATH = new RegExp(`(?:${START})${REST}`, "g");
const SOUND = [...AUDIO_FILE_EXTENSIONS, "m4a", "caf"].join("|");
const AUDIO_PATH = new RegExp(String.raw`/${REST}\.(?:${SOUND})\b`, "gi");

/** What the agent may read of a failure: never where something lies on the user's disk. */
export function sanitizeMediaErrorMessage(value: unknown): string {
  if (typeof value !== "string" || !value.trim()) return NO_TEXT;
  const text = value
    .trim()
    .replace(QUOTED_PATH, "$1[path]")
    .replace(PATH, "[path]")
    .replace(AUDIO_PATH, "[path]")
    .replace(/\s{2,}/g, " ")
    .trim();
  const words = text.replaceAll("[path]", "").replace(/[\s:./\\_-]/g, "");
  if (!words || /^\[path\][.!]?$/.test(text)) return NO_TEXT;
  return text.length > MEDIA_ERROR_MESSAGE_MAX_CHARS ? `${text.slice(0, MEDIA_ERROR_MESSAGE_MAX_CHARS).trim()}…` : text;
}
