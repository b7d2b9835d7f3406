export { registerDriverDropFiles } from "./driverDrop.ts";
export { errorCodeOf, FileBrowserError } from "./fileBrowserError.ts";
export { registerFileBrowserIpc } from "./registerFileBrowserIpc.ts";
export { openChecked, readAll, resolveDroppedPath } from "./sources.ts";
export { type StagedFile, stageSource } from "./stageSource.ts";
