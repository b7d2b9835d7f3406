export type * from "./contextMenuItems.ts";
export * from "./WorkspaceContextMenuProvider.tsx";
