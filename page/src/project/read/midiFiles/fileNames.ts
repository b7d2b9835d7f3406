const MIDI_IMPORT_EXTENSION_PATTERN = /\.(midi?|wav|aiff?|flac|mp3|ogg)$/i;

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
  sanitizeFileBaseName(fileName.replace(MIDI_IMPORT_EXTENSION_PATTERN, ""), "Imported Track");
