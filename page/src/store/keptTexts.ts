import { type DBSchema, type IDBPDatabase, openDB } from "idb";
import { pageLogger } from "../log/pageLogger.ts";

// What has been made and stands nowhere else yet, such as the notes of a running take. It is read and written in
// localStorage, which every page has at once. But the browser brings that to the disk up to a minute later, and would take
// it along when it is killed. So whatever is written is also put where it is safe as soon as it is written.

interface KeptText {
  readonly key: string;
  /** Null once it isn't needed any more. */
  readonly text: string | null;
  /** When it was written, or a little later: each write is later than the one before. */
  readonly writtenAt: number;
}

interface KeptTexts extends DBSchema {
  texts: { key: string; value: KeptText };
}

const LAST_WRITE = "ravo.keptTexts.lastWrite";

let copies: Promise<IDBPDatabase<KeptTexts>> | null = null;

function openCopies(): Promise<IDBPDatabase<KeptTexts>> {
  copies ??= openDB<KeptTexts>("ravo-kept-texts", 1, {
    upgrade: (created) => void created.createObjectStore("texts", { keyPath: "key" }),
    // The browser ended it. The next write opens it again.
    terminated: forgetCopies,
  }).catch((error) => {
    forgetCopies();
    throw error;
  });
  return copies;
}

function forgetCopies(): void {
  copies = null;
}

/** By then the browser has brought to the disk what was written. */
const SURELY_ON_DISK_MS = 60 * 60 * 1000;
/** A browser that doesn't answer must not keep the studio from starting. */
const LONGEST_LOOK_MS = 3000;

/** What this page has written itself, and when it last did. */
const writtenKeys = new Set<string>();
let lastWrite = 0;
/** Until then, localStorage may lack something that an earlier page has written, and must not pass for complete. */
let isRestored = false;

/** Fails when there is no room for it. */
export const keepText = (key: string, text: string): void => write(key, text);
export const forgetText = (key: string): void => write(key, null);

/** All whose keys begin like this, by their keys. */
export const readKeptTexts = (prefix: string): ReadonlyMap<string, string> =>
  new Map(
    Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index) ?? "")
      .filter((key) => key.startsWith(prefix))
      .map((key) => [key, localStorage.getItem(key) ?? ""]),
  );

function write(key: string, text: string | null): void {
  put(key, text);
  writtenKeys.add(key);
  noteWrite(Math.max(lastWrite + 1, Date.now()));
  const writtenAt = lastWrite;
  if (!globalThis.indexedDB) return;
  openCopies()
    .then(async (database) => {
      const { store, done } = database.transaction("texts", "readwrite", { durability: "strict" });
      await Promise.all([store.put({ key, text, writtenAt }), done]);
    })
    .catch((error) => pageLogger.warn("[keptTexts] What was written would be lost with the browser", error));
}

function noteWrite(time: number): void {
  lastWrite = Math.max(lastWrite, time);
  if (isRestored) localStorage.setItem(LAST_WRITE, String(lastWrite));
}

function put(key: string, text: string | null): void {
  if (text === null) localStorage.removeItem(key);
  else localStorage.setItem(key, text);
}

/** At the page's start: brings back what the browser hadn't brought to the disk when it ended. */
export const restoreKeptTexts = (): Promise<void> =>
  Promise.race([restore(), new Promise<void>((resolve) => setTimeout(resolve, LONGEST_LOOK_MS))]);

async function restore(): Promise<void> {
  try {
    const known = Number(localStorage.getItem(LAST_WRITE));
    const database = await openCopies();
    for (const { key, text, writtenAt } of await database.getAll("texts")) {
      noteWrite(writtenAt);
      if (writtenAt > known && !writtenKeys.has(key)) put(key, text);
      if (text === null && writtenAt < known - SURELY_ON_DISK_MS) await database.delete("texts", key);
    }
    isRestored = true;
    noteWrite(known);
  } catch (error) {
    pageLogger.warn("[keptTexts] What the last page had written can't be looked through", error);
  }
}
