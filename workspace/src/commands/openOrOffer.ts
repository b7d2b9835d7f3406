import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { attemptOrTell } from "@corvane/page/log";
import { type ProjectItem, projectStore } from "@corvane/page/project/catalog";
import { type HistoryNotice, postHistoryNotice } from "@corvane/page/project/core";

type OfferedProject = Pick<ProjectItem, "id" | "name">;

/** For a project whose file was read, maybe for minutes: its opening would cut off a take that was begun meanwhile. */
export async function openOrOffer(project: OfferedProject, open: () => Promise<unknown>): Promise<void> {
  if (!isTakeRunning(recordingStore.getState().recordingStatus)) {
    await open();
    return;
  }
  const notify = (type: HistoryNotice["type"], message: string, action: HistoryNotice["action"]) =>
    postHistoryNotice({ type, message, action });
  notify("info", `“${project.name}” is ready.`, {
    label: "Open",
    run: () => openUnlessDeleted(project, () => attemptOrTell(notify, "The project couldn’t be opened.", open)),
  });
}

/** The offer may outlast its project, and whatever is done in a deleted one is gone at the next start. */
export function openUnlessDeleted({ id, name }: OfferedProject, open: () => Promise<void>): void {
  if (projectStore.getState().projects.some((project) => project.id === id)) void open();
  else postHistoryNotice({ type: "info", message: `“${name}” was deleted.` });
}
