export { type ModelCall, type ModelStep, startSongModel } from "./songModel.ts";
