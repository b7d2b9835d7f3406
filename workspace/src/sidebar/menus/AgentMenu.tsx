/*
 * Offers renaming, pinning and deleting for one agent in a pop-up menu, and hands each choice to a
 * callback of the parent, which also holds the pinned state.
 */
import { MENU_SEPARATOR_CLASS } from "@corvane/page/ui";
import { type MenuAnchor, SidebarMenu, SidebarMenuItem } from "./SidebarMenu.tsx";

interface AgentMenuProps {
  readonly anchor: MenuAnchor;
  readonly isPinned: boolean;
  readonly onClose: () => void;
  readonly onRename: () => void;
  readonly onTogglePin: () => void;
  readonly onDelete: () => void;
}

export function AgentMenu({ anchor, isPinned, onClose, onRename, onTogglePin, onDelete }: AgentMenuProps) {
  // Asks for the menu to be closed before the action runs, so that anything the action shows comes
  // after that request.
  const after = (run: () => void) => () => {
    onClose();
    run();
  };
  return (
    <SidebarMenu label="Agent actions" anchor={anchor} onClose={onClose}>
      <SidebarMenuItem icon="pencil" label="Rename" onClick={after(onRename)} />
      <SidebarMenuItem icon="pin" label={isPinned ? "Unpin" : "Pin"} onClick={after(onTogglePin)} />
      <hr className={MENU_SEPARATOR_CLASS} />
      <SidebarMenuItem icon="trash-2" label="Delete" danger onClick={after(onDelete)} />
    </SidebarMenu>
  );
}
