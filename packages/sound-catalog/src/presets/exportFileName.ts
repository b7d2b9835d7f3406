import { cutText } from "../generation/cutText.ts";
import { USER_PRESET_NAME_MAX_LENGTH } from "./userPresetEnvelope.ts";

export const USER_PRESET_FILE_EXTENSION = "ravopreset";

/** A name that every file system takes. */
export function userPresetExportFileName(name: string): string {
  const collapsed = name.replace(/\s+/g, " ");
  // Collapsed again, since a removed character may have stood between two blanks.
  const allowed = collapsed
    .replace(/[<>:"/\\|?*\u0000-\u001F]+/g, "")
    .replace(/ +/g, " ")
    .trim();
  // A dot at the start would hide the file.
  const base = allowed.replace(/^[. ]+|\.+$/g, "") || "User preset";
  return `${cutText(base, USER_PRESET_NAME_MAX_LENGTH)}.${USER_PRESET_FILE_EXTENSION}`;
}
