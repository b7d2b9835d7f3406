export * from "./exportFileNotice.ts";
