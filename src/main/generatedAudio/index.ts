export { registerGeneratedAudioIpc, shutdownGeneratedAudio } from "./registerGeneratedAudioIpc.ts";
