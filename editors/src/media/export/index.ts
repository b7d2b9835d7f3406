export { type ExportedFile, exportFileNotice, hasClipped } from "./exportFileNotice.ts";
