export * from "./scriptedModel.ts";
export * from "./serviceProgram.ts";
export * from "./studio.ts";
