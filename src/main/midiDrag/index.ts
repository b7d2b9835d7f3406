export { registerMidiFileIpc } from "./registerMidiFileIpc.ts";
