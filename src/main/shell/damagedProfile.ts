import { existsSync } from "node:fs";
import { dirname } from "node:path";
import type { Desktop, DesktopDialogs, MessageBox } from "@corvane/desktop";
import {
  type DatabaseCopy,
  isSoundDatabase,
  listDatabaseCopies,
  onDatabaseDamage,
  type ReadableProjects,
  removeDatabase,
  replaceDatabase,
  restoreDatabaseCopy,
  saveReadableProjects,
} from "../localProject/index.ts";
import { renameWhenFree } from "../userPreferences/index.ts";

/**
 * Asks how to go on: with the last sound copy, or with what can still be read. The damaged file is kept in any case. Answers
 * whether another one stands in its place.
 */
export async function replaceDamaged(database: string, dialogs: Pick<DesktopDialogs, "message">): Promise<boolean> {
  const isGone = !existsSync(database);
  const copies = listDatabaseCopies(database);
  // A file that was found damaged before has to pass the full check, or the question would come again and again.
  const copy = copies.find(({ path }) => isSoundDatabase(path, "project_state", "integrity_check"));
  const files = [...(isGone ? [] : [database]), ...copies.map(({ path }) => path)];
  const draft = `${database}.readable`;
  try {
    const readable = readAll(files, draft, copy !== undefined);
    const { ways, ...box } = damageQuestion({ copy, readable, isGone, folder: dirname(database) }, new Date());
    const way = ways[await dialogs.message(box)];
    if (!way) return false;
    const kept =
      way === "copy"
        ? restoreDatabaseCopy(database, copy!)
        : replaceDatabase(database, (place) => renameWhenFree(draft, place));
    console.warn(`[profile] Went on with ${way === "copy" ? copy!.path : "what could be read"}. Kept: "${kept}".`);
    return true;
  } finally {
    removeDatabase(draft);
  }
}

/** Damage that is found while the studio runs. The next start then asks how to go on. */
export function offerRestartOnDamage(database: string, { app, dialogs }: Pick<Desktop, "app" | "dialogs">): void {
  onDatabaseDamage(database, async (isGone) => {
    const wayOn = isGone
      ? "If its disk was removed, connect it again, then restart the studio."
      : "When the studio starts again, it offers you the last good copy, or what can still be read.";
    const box: MessageBox = {
      type: "error",
      title: "Corvane Studio",
      message: `Your projects’ ${isGone ? "folder is gone" : "file is damaged"}`,
      detail: `What you change from now on may not be saved. ${wayOn}`,
      buttons: ["Restart", "Not now"],
      defaultButton: 0,
      cancelButton: 1,
    };
    while ((await dialogs.message(box)) === 0) {
      // A studio that starts without the folder begins anew.
      if (!isGone || existsSync(database)) return app.restart();
    }
  });
}

/** Without enough room for it, say, a copy is still a way on. */
function readAll(files: string[], draft: string, hasCopy: boolean): ReadableProjects {
  try {
    return saveReadableProjects(files, draft);
  } catch (error) {
    if (!hasCopy) throw error;
    console.warn("[profile] The damaged file couldn't be read:", error);
    return { saved: [], lost: [], fromFirst: 0 };
  }
}

interface Damage {
  readonly copy: Pick<DatabaseCopy, "madeAt"> | undefined;
  readonly readable: ReadableProjects;
  readonly isGone: boolean;
  readonly folder: string;
}

/** The last button is the way out. */
export function damageQuestion(damage: Damage, now: Date): MessageBox & { ways: ("copy" | "readable")[] } {
  const { copy, readable, isGone, folder } = damage;
  const fault = `The file that holds them is ${isGone ? "gone" : "damaged"}.`;
  const time = copy && timeOf(new Date(copy.madeAt), now);
  const canRead = copy ? !isGone && readable.fromFirst > 0 : readable.saved.length > 0;
  // What keeps most comes first: it is chosen with Enter, and there is no way back from the copy.
  const ways = [...(canRead || !copy ? (["readable"] as const) : []), ...(copy ? (["copy"] as const) : [])];
  const isOne = readable.fromFirst === 1;
  const found = isOne
    ? "one project can still be read as you left it"
    : `${readable.fromFirst} projects can still be read as you left them`;
  const beside = canRead ? `, but ${found}` : "";
  const { lost } = readable;
  const detail = time
    ? [
        `${fault} There is a good copy from ${time}; what you did after that is missing in it${beside}.`,
        ...(lost.length > 0 ? [`Missing in both: ${listOf(lost)}.`] : []),
        `Recordings made since then stay in the folder “projects” next to the copy.${isGone ? "" : " The damaged file is kept there, too."}`,
      ]
    : [`${fault} There is no good copy of it.`, toldOf(readable), `The damaged file is kept in “${folder}”.`];
  const readButton = copy ? `Open ${isOne ? "it" : "these"}, the rest from the copy` : "Open what can be read";
  const names = { copy: `Open the copy of ${time}`, readable: canRead ? readButton : "Begin anew" };
  return {
    type: "none",
    title: "Corvane Studio",
    message: "Your projects can’t be opened",
    detail: detail.join("\n\n"),
    buttons: [...ways.map((way) => names[way]), "Quit"],
    defaultButton: 0,
    cancelButton: ways.length,
    ways,
  };
}

function toldOf({ saved, lost }: ReadableProjects): string {
  if (saved.length === 0) return "No project in it can be read.";
  return `${listOf(saved)} can still be read${lost.length > 0 ? `, but not ${listOf(lost)}` : ""}.`;
}

const LISTED_NAMES = 3;

function listOf(names: readonly string[]): string {
  const more = names.length - LISTED_NAMES;
  const listed = (more > 1 ? names.slice(0, LISTED_NAMES) : names).map((name) => `“${name}”`);
  return new Intl.ListFormat("en").format(more > 1 ? [...listed, `${more} more`] : listed);
}

/** "yesterday, 18:40" */
export function timeOf(time: Date, now: Date): string {
  const startOf = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
  const days = Math.round((startOf(now) - startOf(time)) / (24 * 60 * 60 * 1000));
  const day = ["today", "yesterday"][days] ?? time.toLocaleDateString("en-GB", { day: "numeric", month: "long" });
  return `${day}, ${time.getHours()}:${String(time.getMinutes()).padStart(2, "0")}`;
}
