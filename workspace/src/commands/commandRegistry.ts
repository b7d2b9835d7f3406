import { type AppCommand, COMMAND_IDS, COMMANDS, type CommandId } from "@corvane/agent";
import { shellStore } from "@corvane/page/appState";
import { getHistoryAvailability } from "@corvane/page/project/core";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { UNBUILT_COMMANDS } from "../boot/placeholders.ts";
import { agentPickBehaviours } from "./agentPick.ts";
import { createAndOpenNewProject } from "./createAndOpenNewProject.ts";
import { importProjectBundle } from "./importProjectBundle.ts";
import { navigateToProject } from "./projectNavigation.ts";

type Behaviour = Pick<AppCommand, "enabled" | "checked" | "run">;

/** What each command does. Editors take the others while they have the focus. */
const BEHAVIOURS: { readonly [Id in CommandId]?: Behaviour } = {
  ...UNBUILT_COMMANDS,
  ...agentPickBehaviours,
  "app.about": { run: () => void shellStore.getState().openModal("about-ravo") },
  "app.settings": { run: () => void shellStore.getState().openSettingsPage() },
  "edit.undo": { enabled: () => getHistoryAvailability().canUndo, run: () => undoLastChange() },
  "edit.redo": { enabled: () => getHistoryAvailability().canRedo, run: () => redoLastChange() },
  "help.send-feedback": { run: () => void shellStore.getState().openModal("support-report") },
  "project.import-bundle": { run: () => importProjectBundle({ navigateToProject }) },
  "project.new": { run: () => createAndOpenNewProject({ navigateToProject }) },
};

export const commandRegistry = Object.fromEntries(
  COMMAND_IDS.map((id): [string, AppCommand] => [id, { id, ...COMMANDS[id], ...BEHAVIOURS[id] }]),
) as Readonly<Record<CommandId, AppCommand>>;
