export { tellOfUnseenHistory } from "./unseenHistory.ts";
export { viewCommandBehaviours } from "./viewCommands.ts";
export { WorkspaceEditors } from "./WorkspaceEditors.tsx";
