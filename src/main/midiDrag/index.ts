export * from "./exportMidiFiles.ts";
export * from "./fileNames.ts";
export * from "./midiBytes.ts";
export * from "./registerMidiFileIpc.ts";
