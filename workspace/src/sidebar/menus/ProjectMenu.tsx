/*
 * Lists the actions for one project in a pop-up menu, and puts a text field in place of the upper
 * entries while the project is being renamed. Choosing "Rename" only switches that state and
 * leaves the menu open; the other choices close it and then call back to the parent. The field
 * hands its text back the same way once Enter is pressed.
 */
import type { ProjectItem } from "@corvane/page/project/catalog";
import { MENU_SEPARATOR_CLASS } from "@corvane/page/ui";
import { type KeyboardEvent, useState } from "react";
import { type MenuAnchor, SidebarMenu, SidebarMenuItem } from "./SidebarMenu.tsx";

interface ProjectMenuProps {
  readonly project: ProjectItem;
  readonly anchor: MenuAnchor;
  readonly isOpenProject: boolean;
  /**
   * The parent decides whether there is room to move; the menu merely disables the entry.
   */
  readonly canMoveUp: boolean;
  readonly canMoveDown: boolean;
  readonly onClose: () => void;
  readonly onOpen: () => void;
  readonly onNewAgent: () => void;
  readonly onRename: (name: string) => void;
  readonly onPublish: () => void;
  readonly onDuplicate: () => void;
  /**
   * Gets -1 for up and 1 for down.
   */
  readonly onMove: (step: -1 | 1) => void;
  readonly onDelete: () => void;
}

export function ProjectMenu(props: ProjectMenuProps) {
  const { project, anchor, isOpenProject, onClose } = props;
  const [isRenaming, setRenaming] = useState(false);
  // The ids passed through here exist only in the open project's menu, so a lookup can't hit
  // another project's.
  const testId = (id: string) => (isOpenProject ? id : undefined);
  // Returns a handler instead of running at once, which is why the rename field's onSubmit calls
  // the result itself.
  const after = (run: () => void) => () => {
    onClose();
    run();
  };
  return (
    <SidebarMenu
      label={`${project.name} actions`}
      anchor={anchor}
      testId={testId("studio-active-project-menu")}
      onClose={onClose}
    >
      {isRenaming ? (
        <RenameField
          name={project.name}
          testId={testId("studio-rename-project-input")}
          onSubmit={(name) => after(() => props.onRename(name))()}
        />
      ) : (
        <>
          <SidebarMenuItem icon="folder-open" label="Open" onClick={after(props.onOpen)} />
          <SidebarMenuItem icon="square-pen" label="New agent" onClick={after(props.onNewAgent)} />
          <SidebarMenuItem
            icon="pencil"
            label="Rename"
            testId={testId("studio-rename-project")}
            onClick={() => setRenaming(true)}
          />
          {project.lifecycle === "local_only" && (
            <SidebarMenuItem
              icon="cloud-upload"
              label="Sync to cloud"
              testId="studio-sync-project-to-cloud"
              onClick={after(props.onPublish)}
            />
          )}
        </>
      )}
      <SidebarMenuItem icon="copy" label="Duplicate" onClick={after(props.onDuplicate)} />
      <SidebarMenuItem
        icon="chevron-up"
        label="Move up"
        disabled={!props.canMoveUp}
        onClick={after(() => props.onMove(-1))}
      />
      <SidebarMenuItem
        icon="chevron-down"
        label="Move down"
        disabled={!props.canMoveDown}
        onClick={after(() => props.onMove(1))}
      />
      <hr className={MENU_SEPARATOR_CLASS} />
      <SidebarMenuItem icon="trash-2" label="Delete" danger onClick={after(props.onDelete)} />
    </SidebarMenu>
  );
}

interface RenameFieldProps {
  readonly name: string;
  readonly testId?: string;
  readonly onSubmit: (name: string) => void;
}

function RenameField({ name, testId, onSubmit }: RenameFieldProps) {
  // The name is only the starting value: if the project is renamed elsewhere meanwhile, the typed
  // text stays.
  const [text, setText] = useState(name);
  function onKeyDown(event: KeyboardEvent) {
    // The menu would take these for its own.
    if (["ArrowUp", "ArrowDown", "Home", "End"].includes(event.key)) event.stopPropagation();
    // Other keys bubble on to the menu's own key handling.
    if (event.key !== "Enter") return;
    event.preventDefault();
    // The text goes out as typed, also when it is empty or unchanged.
    onSubmit(text);
  }
  return (
    <div className="field">
      <input
        ref={focusAll}
        aria-label={`Rename ${name}`}
        data-testid={testId}
        autoComplete="off"
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
      />
    </div>
  );
}

/**
 * Stays outside the component so that its identity is stable: React then calls it only when the
 * input appears and, with null, when it goes. A function made anew in each render would select the
 * whole text again after every keystroke.
 */
function focusAll(input: HTMLInputElement | null): void {
  input?.focus();
  input?.select();
}
