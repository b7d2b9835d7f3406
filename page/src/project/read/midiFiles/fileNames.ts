import { AUDIO_FILE_EXTENSIONS, MIDI_FILE_EXTENSIONS } from "@corvane/agent-contracts";

const IMPORTED_EXTENSIONS = [...MIDI_FILE_EXTENSIONS, ...AUDIO_FILE_EXTENSIONS];
const IMPORTED_EXTENSION_PATTERN = new RegExp(String.raw`\.(?:${IMPORTED_EXTENSIONS.join("|")})$`, "i");

/** A name that every system takes for a file, without its extension. */
export function sanitizeFileBaseName(name: string | null | undefined, fallback: string): string {
  const allowed = (name ?? "")
    .replace(/\s+/g, " ")
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, "")
    .trim()
    .replace(/\.+$/, "");
  return allowed || fallback.trim() || "file";
}

/** What a track is called that comes from a file. */
export const importedTrackBaseName = (fileName: string): string =>
  sanitizeFileBaseName(fileName.replace(IMPORTED_EXTENSION_PATTERN, ""), "Imported Track");
