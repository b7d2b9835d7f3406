/*
 * Answers a request for a project with an existing one, a new one or a cancellation. The host
 * mounts a fresh picker for a request, and the picker builds its rows from the project store, the
 * open project and the search text. Keyboard focus stays in a text field while the selection moves
 * through the list, so the selected row is a piece of state and not the focused element. Search,
 * arrow keys and clicks change that state, and `confirm` turns it into the answer. A new project
 * takes two steps: its row opens a name field, and confirming there creates it.
 */
import type { CommandId } from "@corvane/agent";
import type { AgentProject } from "@corvane/chat/review";
import { type ChatProjectAnswer, chatProjectHost, projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { useOptionalUserSettings } from "@corvane/page/settings";
import {
  formatCommandShortcut,
  Icon,
  Modal,
  ModalBackdrop,
  ModalPanel,
  ModalViewport,
  Switch,
  useEscapeKey,
} from "@corvane/page/ui";
import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { AGENT_PICK_COMMANDS, registerAgentPickHandler } from "../../commands/agentPick.ts";
import { keepFocus, PromptDialogFooter } from "../prompts/PromptDialogFooter.tsx";
import { usePromptHost } from "../prompts/usePromptHost.ts";
import {
  buildPickerRows,
  defaultRowId,
  describeProject,
  moveSelection,
  NEW_PROJECT_ROW_ID,
  type ProjectRow,
} from "./projectRows.ts";
import "./agentProject.css";

const CANCELED: ChatProjectAnswer = { action: "cancel" };
const TITLE_ID = "new-agent-project-title";
const LIST_ID = "new-agent-projects";
const SWITCH_ID = "new-agent-in-active-project";

/** Asks in which project a new agent is to live, whenever some part of the page wants to know. */
export function NewAgentProjectPicker() {
  // `requestNumber` serves as the picker's key below, so that search text, selection and name of
  // one request don't show up in the next.
  const { request, requestNumber, respond } = usePromptHost(chatProjectHost, CANCELED);
  const cancel = () => respond(CANCELED);
  return (
    <Modal
      open={request !== null}
      onClose={cancel}
      aria-labelledby={TITLE_ID}
      data-testid="studio-new-agent-project-picker"
    >
      <ModalBackdrop onClose={cancel} />
      <ModalViewport className="prompt-viewport">
        <ModalPanel size="lg" surface="chip" padded={false} className="prompt-panel">
          {request && <ProjectPicker key={requestNumber} respond={respond} />}
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

function ProjectPicker({ respond }: { respond: (answer: ChatProjectAnswer) => void }) {
  const projects: readonly AgentProject[] = projectStore.use.projects();
  const openProjectId = sessionStore.use.projectId();
  const [searchText, setSearchText] = useState("");
  // What was last chosen, which may have left the list since. Read `selectedId` for the row that
  // really is selected.
  const [chosenId, setChosenId] = useState<string | null>(null);
  /** Null while there is no field for it. */
  const [newName, setNewName] = useState<string | null>(null);
  const searchField = useRef<HTMLInputElement>(null);
  const nameField = useRef<HTMLInputElement>(null);

  // Built anew in each render. The row for a new project comes last and is left out of
  // `projectRows`, so an index there fits both the rows on screen and the pick commands.
  const rows = buildPickerRows(projects, openProjectId, searchText);
  const projectRows = rows.filter((row) => row.kind === "project");
  // If the chosen project disappears from the store while the picker is open, the first row takes
  // over. With no projects left that is the row for a new one, so there is something to confirm in
  // any case.
  const selectedId = rows.find(({ id }) => id === chosenId)?.id ?? defaultRowId(rows);
  const isNaming = newName !== null;

  const select = (projectId: string) => respond({ action: "select", projectId });
  // An effect event, because the handler below is registered anew only when naming begins or ends,
  // yet has to pick from the rows as they are now. An index past the last project does nothing:
  // with three projects, index 3 finds no row.
  const pick = useEffectEvent((index: number) => {
    const row = projectRows[index];
    if (row) select(row.id);
  });
  // While a name is typed no handler is registered, so a pick command can't answer with a project
  // in the middle of it.
  useEffect(() => (isNaming ? undefined : registerAgentPickHandler((index) => pick(index))), [isNaming]);
  // Escape takes back only the naming here, and the request stays open.
  useEscapeKey(() => setNewName(null), { when: isNaming, modal: true });
  // Runs once the name field is in the page or has left it: naming moves the focus there, and its
  // end brings it back to the search. A layout effect does so before the next paint.
  useLayoutEffect(() => (isNaming ? nameField : searchField).current?.focus(), [isNaming]);

  // The new rows are computed here because `rows` still belongs to the old text. A selection that
  // is found again stays, otherwise the first row gets it. If `p3` is selected and the new text
  // matches just `p1`, `p1` is stored as chosen and stays so when the text is cleared. Searching
  // also ends the naming.
  function search(text: string) {
    const found = buildPickerRows(projects, openProjectId, text);
    setSearchText(text);
    setNewName(null);
    // What was selected before doesn't come back with the list.
    setChosenId(found.some(({ id }) => id === selectedId) ? selectedId : defaultRowId(found));
  }
  // Selects the row as well, so that the list agrees with the field that is open below it.
  function openNameField(name: string) {
    setChosenId(NEW_PROJECT_ROW_ID);
    setNewName(name);
  }
  // Naming comes first, whatever row is selected. A blank name is left out of the answer instead
  // of being sent as an empty text. On the row for a new project the first confirmation just opens
  // the field, and the second one answers.
  function confirm() {
    if (isNaming) {
      const name = newName.trim();
      respond(name ? { action: "create", name } : { action: "create" });
    } else if (selectedId === NEW_PROJECT_ROW_ID) openNameField("");
    else select(selectedId);
  }
  // Tells whether the key was dealt with, so that both fields can stop there.
  function confirmOnEnter(event: KeyboardEvent): boolean {
    if (event.key !== "Enter") return false;
    event.preventDefault();
    confirm();
    return true;
  }
  function onSearchKey(event: KeyboardEvent) {
    if (confirmOnEnter(event)) return;
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : null;
    if (!step) return;
    // Otherwise the arrow keys would also move the caret in the search text.
    event.preventDefault();
    setChosenId(moveSelection(rows, selectedId, step));
  }
  // Backspace in an empty field goes back to the search. The untrimmed text is compared, so a
  // field with a single space in it is still edited as usual.
  function onNameKey(event: KeyboardEvent) {
    if (confirmOnEnter(event) || event.key !== "Backspace" || newName !== "") return;
    event.preventDefault();
    setNewName(null);
  }

  return (
    <>
      <div className="prompt-field">
        <h2 id={TITLE_ID} className="prompt-title">
          Where do you want this Agent to live?
        </h2>
        <div className="field">
          <Icon name="search" size={14} />
          <input
            ref={searchField}
            role="combobox"
            aria-expanded="true"
            aria-controls={LIST_ID}
            aria-activedescendant={optionId(selectedId)}
            aria-label="Search projects"
            data-testid="studio-new-agent-project-search"
            placeholder="Search projects…"
            autoComplete="off"
            value={searchText}
            onChange={({ target }) => search(target.value)}
            onKeyDown={onSearchKey}
          />
        </div>
      </div>
      <div id={LIST_ID} role="listbox" aria-label="Projects" className="agent-projects">
        <div role="presentation" className="scroll">
          {projectRows.map((row, index) => (
            <ProjectOption
              key={row.id}
              row={row}
              isSelected={row.id === selectedId}
              pickCommand={AGENT_PICK_COMMANDS[index]}
              onChoose={() => {
                setChosenId(row.id);
                // `confirm` looks at the naming first: with the field left open, it would create a
                // project although this row is selected.
                setNewName(null);
              }}
              onTake={() => select(row.id)}
            />
          ))}
          {searchText.trim() && projectRows.length === 0 && <p className="label">No matching projects</p>}
        </div>
        <button
          type="button"
          role="option"
          tabIndex={-1}
          id={optionId(NEW_PROJECT_ROW_ID)}
          aria-selected={selectedId === NEW_PROJECT_ROW_ID}
          className="option quiet agent-new-project"
          data-testid="studio-new-agent-new-project"
          onMouseDown={keepFocus}
          onClick={() => openNameField(newName ?? "")}
        >
          <Icon name="plus" />
          New project
        </button>
      </div>
      {isNaming && (
        <div className="agent-project-name">
          <div className="field">
            <input
              ref={nameField}
              aria-label="New project name"
              data-testid="studio-new-agent-new-project-name"
              placeholder="Untitled project"
              autoComplete="off"
              value={newName}
              onChange={({ target }) => setNewName(target.value)}
              onKeyDown={onNameKey}
            />
          </div>
        </div>
      )}
      <PromptDialogFooter
        start={projects.some(({ id }) => id === openProjectId) && <ActiveProjectSwitch />}
        confirmLabel="Create agent ↵"
        onConfirm={confirm}
      />
    </>
  );
}

/**
 * The search field's `aria-activedescendant` and the options' ids both come from here. They must
 * match, or a screen reader can't tell which row is selected.
 */
const optionId = (rowId: string) => `new-agent-option-${rowId}`;

interface ProjectOptionProps {
  readonly row: ProjectRow;
  readonly isSelected: boolean;
  /**
   * Undefined for rows beyond the pick commands; these show no shortcut.
   */
  readonly pickCommand: CommandId | undefined;
  /**
   * A single click selects, and the answer waits for a confirmation.
   */
  readonly onChoose: () => void;
  /**
   * A double click answers with this project at once.
   */
  readonly onTake: () => void;
}

function ProjectOption({ row, isSelected, pickCommand, onChoose, onTake }: ProjectOptionProps) {
  const { id, project, isCurrent } = row;
  const option = useRef<HTMLButtonElement>(null);
  // The focus doesn't move along with the selection, so the browser wouldn't scroll to a row that
  // was reached with the arrow keys. `nearest` leaves the list alone if the row is already in
  // view.
  useEffect(() => {
    if (isSelected) option.current?.scrollIntoView({ block: "nearest" });
  }, [isSelected]);
  return (
    <button
      ref={option}
      type="button"
      role="option"
      tabIndex={-1}
      id={optionId(id)}
      aria-selected={isSelected}
      className="option quiet"
      onMouseDown={keepFocus}
      onClick={onChoose}
      onDoubleClick={onTake}
    >
      <Icon name="folder" />
      <span className="grow">
        <span className="agent-project-title">
          <span className="cut" title={project.name}>
            {project.name}
          </span>
          {isCurrent && <span className="label">Current project</span>}
        </span>
        <small className="cut">{describeProject(project, Date.now())}</small>
      </span>
      {pickCommand && <kbd className="key">{formatCommandShortcut(pickCommand)}</kbd>}
    </button>
  );
}

/**
 * Shown in the footer while the open project is among the known ones, and left out when there are
 * no user settings to read. It keeps no state of its own: the position comes from the settings,
 * and a change goes back to them.
 */
function ActiveProjectSwitch() {
  const settings = useOptionalUserSettings();
  if (!settings) return null;
  const isOn = settings.settings.always_create_agent_in_active_project;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press must leave the focus where it is.
    <div className="agent-project-switch" onMouseDown={keepFocus}>
      <Switch
        id={SWITCH_ID}
        checked={isOn}
        onChange={(on) => settings.updateUserSettings({ always_create_agent_in_active_project: on })}
      />
      <label htmlFor={SWITCH_ID}>Always create agents in my active project</label>
    </div>
  );
}
