export { registerUserPreferencesIpc } from "./registerUserPreferencesIpc.ts";
export { replaceFile } from "./replaceFile.ts";
export { writeUnsavedPreferences } from "./userPreferences.ts";
