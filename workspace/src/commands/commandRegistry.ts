import { type AppCommand, COMMAND_IDS, COMMANDS, type CommandId } from "@corvane/agent";
import { shellStore } from "@corvane/page/appState";
import { getHistoryAvailability } from "@corvane/page/project/core";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { createAndOpenProject } from "./createAndOpenProject.ts";
import { importProjectBundle } from "./importProjectBundle.ts";

type Behaviour = Pick<AppCommand, "enabled" | "checked" | "run">;

const never = () => false;

/**
 * What each command does. The others belong to views that aren't built yet: editors take theirs while they have the focus,
 * and the rest can't be used, which the menu shows.
 */
const BEHAVIOURS: { readonly [Id in CommandId]?: Behaviour } = {
  "app.settings": { run: () => void shellStore.getState().openSettingsPage() },
  "edit.undo": { enabled: () => getHistoryAvailability().canUndo, run: () => undoLastChange() },
  "edit.redo": { enabled: () => getHistoryAvailability().canRedo, run: () => redoLastChange() },
  "help.send-feedback": { run: () => void shellStore.getState().openModal("support-report") },
  "project.import-bundle": { run: importProjectBundle },
  "project.new": { run: createAndOpenProject },
  "audio.import": { enabled: never },
  "export.midi": { enabled: never },
  "export.mix": { enabled: never },
  "export.stems": { enabled: never },
  "view.toggle-arrangement": { enabled: never },
  "view.toggle-chat": { enabled: never },
  "view.toggle-detail-panel": { enabled: never },
  "view.toggle-falling-notes": { enabled: never },
  "view.toggle-file-browser": { enabled: never },
  "view.toggle-side-panel": { enabled: never },
  "view.toggle-tracks": { enabled: never },
};

export const commandRegistry = Object.fromEntries(
  COMMAND_IDS.map((id): [string, AppCommand] => [id, { id, ...COMMANDS[id], ...BEHAVIOURS[id] }]),
) as Readonly<Record<CommandId, AppCommand>>;
