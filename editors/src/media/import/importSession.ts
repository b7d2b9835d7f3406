// An import waits for the disk and for the user. Whoever has waited asks whether the same project is still open.
import { getAppView } from "@corvane/page/appState";
import { currentProjectSession, type ProjectSession } from "@corvane/page/project/core";

/** Null while no project is open, or another one is just being opened. */
export function currentImportSession(): ProjectSession | null {
  const session = currentProjectSession();
  return session?.projectId === getAppView().projectId ? session : null;
}

/** Also false when the project was closed and opened again. */
export const isImportSessionCurrent = ({ sessionId }: ProjectSession): boolean =>
  currentImportSession()?.sessionId === sessionId;
