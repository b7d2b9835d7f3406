export { registerUserPreferencesIpc } from "./registerUserPreferencesIpc.ts";
export { replaceFile } from "./replaceFile.ts";
