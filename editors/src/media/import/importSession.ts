// An import waits for the disk and for the user. Whoever has waited asks whether the same project is still open.
import { getAppView } from "@corvane/page/appState";
import { holdWindow } from "@corvane/page/desktop";
import { currentProjectSession, type ProjectSession, postHistoryNotice } from "@corvane/page/project/core";

const imports = new Set<Promise<unknown>>();

/** Lets an export wait for it: what was dropped is to be heard in the file. */
export async function countImport<Outcome>(running: Promise<Outcome>): Promise<Outcome> {
  imports.add(running);
  const release = holdWindow("file");
  try {
    return await running;
  } finally {
    release();
    imports.delete(running);
  }
}

const LONGEST_SILENCE_MS = 1000;
const READING = "The file is being read. A long one takes a while.";

/** For files that were chosen where nothing shows that they are being read. Answers how to say that they are there. */
export function tellOfReading(message = READING): () => void {
  const { promise: until, resolve: end } = Promise.withResolvers<void>();
  const telling = setTimeout(postHistoryNotice, LONGEST_SILENCE_MS, { type: "info", message, until });
  return () => {
    clearTimeout(telling);
    end();
  };
}

/** For an import that begins with a file dialog: nobody waits for a file that the user may never pick. */
export async function countPickedImport<Outcome>(run: (onPicked: () => void) => Promise<Outcome>): Promise<Outcome> {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  let release = () => {};
  const begin = () => {
    imports.add(ended);
    const releaseWindow = holdWindow("file");
    const stopTelling = tellOfReading();
    release = () => {
      stopTelling();
      releaseWindow();
    };
  };
  try {
    return await run(begin);
  } finally {
    release();
    imports.delete(ended);
    end();
  }
}

export const isImporting = (): boolean => imports.size > 0;

export const waitForImports = (): Promise<unknown> => Promise.allSettled(imports);

/** Null while no project is open, or another one is just being opened. */
export function currentImportSession(): ProjectSession | null {
  const session = currentProjectSession();
  return session?.projectId === getAppView().projectId ? session : null;
}

/** Also false when the project was closed and opened again. */
export const isImportSessionCurrent = ({ sessionId }: ProjectSession): boolean =>
  currentImportSession()?.sessionId === sessionId;
