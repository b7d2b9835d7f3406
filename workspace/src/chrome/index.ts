export { AccountMenu } from "./account/AccountMenu.tsx";
export { ChatWorkspaceLayout } from "./header/ChatWorkspaceLayout.tsx";
export { StudioWindowBar } from "./header/StudioWindowBar.tsx";
export { AgentStatusBar } from "./status/AgentStatusBar.tsx";
