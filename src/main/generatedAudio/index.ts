export * from "./registerGeneratedAudioIpc.ts";
