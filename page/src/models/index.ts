export * from "./chatModels.ts";
export * from "./ModelProviderIcon.tsx";
export * from "./modelDescriptions.ts";
export * from "./modelPresetsSlice.ts";
export * from "./modelProviders.ts";
export * from "./presetOverrides.ts";
