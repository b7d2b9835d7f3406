export type { ContextMenuItem, ContextMenuSection } from "./contextMenuItems.ts";
export {
  type ContextMenuArea,
  type ContextMenuBuilder,
  useContextMenuArea,
  useWorkspaceContextMenu,
  WorkspaceContextMenuProvider,
} from "./WorkspaceContextMenuProvider.tsx";
