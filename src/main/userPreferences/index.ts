export * from "./preferenceStore.ts";
export * from "./registerUserPreferencesIpc.ts";
export * from "./replaceFile.ts";
export * from "./userPreferences.ts";
