/**
 * Holds the wording for each media action: a label for headings and a noun for the middle of a
 * sentence. Both lookups share textsOf, so an unknown action gets the general wording in either.
 */
const TEXTS: Readonly<Record<string, { readonly label: string; readonly noun: string }>> = {
  import_audio: { label: "Import audio", noun: "audio import" },
  record_midi: { label: "Record MIDI", noun: "MIDI recording" },
  record_audio: { label: "Record audio", noun: "audio recording" },
  export_midi: { label: "Export MIDI", noun: "MIDI export" },
  export_mix: { label: "Export mix", noun: "mix export" },
  export_stems: { label: "Export stems", noun: "stems export" },
  export_project_bundle: { label: "Export project bundle", noun: "project bundle export" },
  hum_to_midi: { label: "Hum to MIDI", noun: "a media action" },
};
const UNKNOWN = { label: "Media request", noun: "a media action" };

/**
 * The action comes from unchecked data. Without hasOwn, a word like "constructor" would find an
 * inherited member instead of UNKNOWN.
 */
const textsOf = (action: unknown) =>
  typeof action === "string" && Object.hasOwn(TEXTS, action) ? TEXTS[action]! : UNKNOWN;

export const mediaActionLabel = (action: unknown): string => textsOf(action).label;
export const mediaActionNoun = (action: unknown): string => textsOf(action).noun;
