/*
 * Joins the static description of each command with what it does, and so yields the one table that
 * keys, menu and interface run commands from. Behaviours come partly from the editors' own modules
 * and partly from the entries here, which mostly forward to the shell store. The enabled and
 * checked functions read their stores when they are called, so the table can be built once, at
 * load, and still answer for the current state.
 */
import {
  type AppCommand,
  COMMAND_IDS,
  COMMANDS,
  type CommandContext,
  type CommandHandler,
  type CommandId,
  type SurfaceCommandId,
} from "@corvane/agent";
import { searchFileBrowserCommand, toggleFileBrowserCommand } from "@corvane/editors/fileBrowser";
import { exportCommands, runImportAudioCommand } from "@corvane/editors/media";
import { whyUndoWaits } from "@corvane/editors/recording";
import { transportCommandBehaviours } from "@corvane/editors/transport";
import { viewCommandBehaviours } from "@corvane/editors/workspace";
import { shellStore } from "@corvane/page/appState";
import { isModalOpen, unlessHeld } from "@corvane/page/keyboard";
import { openOrTell } from "@corvane/page/project/catalog";
import { getHistoryAvailability } from "@corvane/page/project/core";
import { isRestoringHistory, redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { sessionStore } from "@corvane/page/session";
import { agentPickBehaviours } from "./agentPick.ts";
import { createAndOpenNewProject } from "./createAndOpenNewProject.ts";
import { importProjectBundle } from "./importProjectBundle.ts";
import { navigateToProject } from "./projectNavigation.ts";

type Behaviour = Pick<AppCommand, "enabled" | "checked" | "run">;

/** While the key is held, one after the other. */
const historyStep = (step: () => Promise<void>): CommandHandler =>
  unlessHeld(({ isRepeat }) => (isRepeat && isRestoringHistory() ? undefined : step()));

/**
 * Throws before any promise exists, so the caller gets the reason synchronously and nothing has
 * been taken back by then.
 */
function undo(): Promise<void> {
  const reason = whyUndoWaits();
  if (reason) throw new Error(reason);
  return undoLastChange();
}

/**
 * Wraps the navigation anew for each run, because a failed opening is told through the notify of
 * the context that the command was run with.
 */
const openingNew = ({ notify }: CommandContext) => ({ navigateToProject: openOrTell(notify, navigateToProject) });

/** Commands that an editor handles while it has the focus may have nothing to do elsewhere. */
type EditorCommandId = SurfaceCommandId<"arrangement"> | SurfaceCommandId<"piano-roll">;
/**
 * A command outside the two editors that has no entry is a type error; one of the editors'
 * commands may be left out.
 */
type Behaviours = Readonly<Record<Exclude<CommandId, EditorCommandId>, Behaviour>> & {
  readonly [Id in EditorCommandId]?: Behaviour;
};

/**
 * Later keys win, so an entry written out below replaces one of the same id from the spread
 * groups.
 */
const BEHAVIOURS: Behaviours = {
  ...exportCommands,
  ...viewCommandBehaviours,
  ...agentPickBehaviours,
  ...transportCommandBehaviours,
  "app.about": { run: () => void shellStore.getState().openModal("about-ravo") },
  "app.settings": { run: () => void shellStore.getState().openSettingsPage() },
  "audio.import": { enabled: () => sessionStore.getState().projectId !== "", run: runImportAudioCommand },
  "edit.undo": { enabled: () => getHistoryAvailability().canUndo, run: historyStep(undo) },
  "edit.redo": { enabled: () => getHistoryAvailability().canRedo, run: historyStep(redoLastChange) },
  "file-browser.search": searchFileBrowserCommand,
  "help.send-feedback": { run: () => void shellStore.getState().openModal("support-report") },
  "help.shortcuts": { run: () => void shellStore.getState().openModal("keyboard-shortcuts") },
  "project.import-bundle": { run: (context) => importProjectBundle(openingNew(context)) },
  // Its question would come up behind another one.
  "project.new": { enabled: () => !isModalOpen(), run: (context) => createAndOpenNewProject(openingNew(context)) },
  "view.toggle-chat": {
    // The chat also counts as shown while the right panel is closed: with chatPanelVisible false
    // and rightPanelOpen false this is true, and it is false only when the chat is hidden and the
    // panel is open.
    checked() {
      const { chatPanelVisible, rightPanelOpen } = shellStore.getState();
      return chatPanelVisible || !rightPanelOpen;
    },
    run: () => void shellStore.getState().toggleChatPanel(),
  },
  "view.toggle-file-browser": toggleFileBrowserCommand,
  "view.toggle-side-panel": {
    checked: () => shellStore.getState().rightPanelOpen,
    run: () => void shellStore.getState().toggleRightPanel(),
  },
};

/**
 * The behaviour is spread last and so overrides the description. Where an editor's command has
 * none, spreading undefined adds nothing, and the entry has no run from here.
 */
export const commandRegistry = Object.fromEntries(
  COMMAND_IDS.map((id): [string, AppCommand] => [id, { id, ...COMMANDS[id], ...BEHAVIOURS[id] }]),
) as Readonly<Record<CommandId, AppCommand>>;
