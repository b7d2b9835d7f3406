export { closeUserPresetRepository } from "./openUserPresets.ts";
export { registerUserPresetIpc } from "./registerUserPresetIpc.ts";
