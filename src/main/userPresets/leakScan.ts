import { UserPresetError } from "@corvane/sound-catalog";

const LIBRARY_INTERNALS = /user-presets|ravo-local|relative_path|localRelativePath/i;

/** What the user, or whoever made a preset file, called things. It may be anything, and the work is done by now. */
const GIVEN_NAMES = new Set(["name", "displayName", "mediaType"]);

/** Keeps where things lie on this computer out of what a page is told. */
export function leakScan<Value>(value: Value): Value {
  const said = JSON.stringify(value, (key, part) => (GIVEN_NAMES.has(key) ? undefined : part));
  if (!LIBRARY_INTERNALS.test(said)) return value;
  throw new UserPresetError("UNSUPPORTED_SCHEMA", "User preset IPC leaked library internals.");
}
