export { registerUserPreferencesIpc } from "./registerUserPreferencesIpc.ts";
export { renameWhenFree, replaceFile } from "./replaceFile.ts";
export { writeUnsavedPreferences } from "./userPreferences.ts";
