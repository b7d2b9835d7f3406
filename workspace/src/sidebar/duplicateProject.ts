import { isImporting, settleEdits } from "@corvane/editors/media";
import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { shellStore } from "@corvane/page/appState";
import { holdWindow } from "@corvane/page/desktop";
import { attemptOrTell } from "@corvane/page/log";
import { type ProjectItem, projectStore } from "@corvane/page/project/catalog";
import { type PlatformAdapter, sessionStore } from "@corvane/page/session";
import { navigateToProject, openUnlessDeleted } from "../commands/index.ts";

/** Sounds that aren't on this computer are fetched first, which can take minutes. */
const SLOW_COPY_MS = 2000;

/** Each tells the user that the project's copy takes a while. */
const copiesInWork = new Map<string, () => void>();

/**
 * Copies the project as it is now, and opens the copy. Whoever had to wait, has begun a take or imports files has gone on
 * working, and is asked instead: what they write next would be in the copy without their noticing.
 */
export async function duplicateProject(project: ProjectItem, notify: PlatformAdapter["notify"]): Promise<void> {
  const { id, name } = project;
  const tellOfCopy = copiesInWork.get(id);
  if (tellOfCopy) return tellOfCopy();
  let isSlow = false;
  const tellOfWait = () => {
    clearTimeout(timer);
    isSlow = true;
    notify("info", `“${name}” is being copied with all its sounds. You can go on working.`);
  };
  const timer = setTimeout(tellOfWait, SLOW_COPY_MS);
  copiesInWork.set(id, tellOfWait);
  const { copy, isOfOpen, lacksFiles } = await copyProject(project)
    .finally(holdWindow("file"))
    .finally(() => {
      clearTimeout(timer);
      copiesInWork.delete(id);
    });

  // The copy is there, also when it can't be opened: to try all of it again would make another one.
  const open = () =>
    attemptOrTell(notify, "The copy couldn’t be opened.", () => navigateToProject(copy.id, copy.name, showWorkspace));
  const isAtWork = isSlow || isTakeRunning(recordingStore.getState().recordingStatus);
  // To leave the project would end them.
  const isStillImporting = isImporting();
  if (!isAtWork && !lacksFiles && !isStillImporting) return open();
  const advice = isOfOpen
    ? " It doesn’t have the files that are still being imported. Open it when they are there."
    : " Open it when the files are there that are still being imported.";
  const text = isStillImporting ? advice : lacksFiles && " It doesn’t have the files that were still being imported.";
  const opening = { label: "Open", run: () => openUnlessDeleted(copy, open) };
  notify("info", `“${copy.name}” is ready.${text || ""}`, isStillImporting ? undefined : opening);
}

async function copyProject({ id, name }: ProjectItem) {
  const isOpen = sessionStore.getState().projectId === id;
  // Whoever goes on in the copy looks there for what was just played, too.
  if (isOpen) await settleEdits(id);
  const lacksFiles = isOpen && isImporting();
  return { copy: await projectStore.getState().duplicateProject(id, `${name} Copy`), isOfOpen: isOpen, lacksFiles };
}

export const showWorkspace = () => shellStore.getState().setActiveDesktopPage("workspace");
