import { copyFileSync, existsSync } from "node:fs";
import { join } from "node:path";
import type { Desktop, MessageBox } from "@corvane/desktop";
import { errorMessage } from "@corvane/sound-catalog";
import Database from "better-sqlite3";
import {
  copyWhenDue,
  type DatabaseCopy,
  isDatabaseDamage,
  isSoundDatabase,
  listDatabaseCopies,
  removeDatabase,
  replaceDatabase,
} from "../localProject/index.ts";
import { withSentenceForPeople } from "../localProject/storageFaults.ts";
import { timeOf } from "./damagedProfile.ts";
import type { LocalService } from "./localService.ts";

// The chats of published projects are only in the file of the studio's own service.

const LOOK_EVERY_MS = 5 * 60 * 1000;
/** A full disk or a damaged file stays so for a while, and each try reads all of it. */
const MOST_LOOKS_PER_TRY = 256;

const ASKED_AGAIN = "When the studio starts again, it asks you again how to go on.";

/** With a wrong index the service can't start, and nobody reads the chats out of a damaged file. */
const isSound = (path: string): boolean => isSoundDatabase(path, "users", "integrity_check");

/** Copies the file once a day, and offers the last sound copy when it turns out to be damaged. */
export function keepServiceCopies(
  service: LocalService,
  { dialogs, onRepaired }: Pick<Desktop, "dialogs"> & { onRepaired(): void },
): void {
  const database = join(service.dataFolder, "service.db");
  let isTold = false;
  let looksToNextTry = 1;
  let looksPerTry = 1;

  async function offerWayOn(): Promise<void> {
    if (isTold) return;
    const way = findWayOn(database);
    // What it can still read is worth more than nothing.
    if (way.kind === "new" && service.isRunning()) return;
    isTold = true;
    if ((await dialogs.message(serviceDamageQuestion(way, new Date(), service.isRunning()))) !== 0) return;
    await service.repair(() => {
      const kept = replaceDatabase(database, (draft) => {
        if (way.kind === "tables") writeFromTables(database, draft);
        else if (way.kind === "copy") copyFileSync(way.copy.path, draft);
        else makeNew(draft);
      });
      console.warn(`[service] Went on with ${WAYS[way.kind]}. Kept: "${kept}".`);
    });
    onRepaired();
  }

  async function copy(): Promise<void> {
    if (!service.isRunning() || --looksToNextTry > 0) return;
    looksToNextTry = 1;
    try {
      await copyWhenDue(database, () => service.askAsOwner("/local/copy", {}), isSound);
      looksPerTry = 1;
    } catch (error) {
      looksPerTry = Math.min(looksPerTry * 2, MOST_LOOKS_PER_TRY);
      looksToNextTry = looksPerTry;
      console.warn("[service] The service's data weren't copied:", error);
      if (isDatabaseDamage(error)) await offerWayOn();
    }
  }

  function report(error: unknown): void {
    console.error("[service] The service's data couldn't be replaced:", error);
    const reason = errorMessage(withSentenceForPeople(error));
    void dialogs.error("The chats of published projects still can’t be opened", `${reason}\n\n${ASKED_AGAIN}`);
  }
  service.onDamage(() => void offerWayOn().catch(report));
  setInterval(() => void copy().catch(report), LOOK_EVERY_MS).unref();
}

type WayOn = { readonly kind: "tables" | "new" } | { readonly kind: "copy"; readonly copy: DatabaseCopy };

const WAYS: Readonly<Record<WayOn["kind"], string>> = {
  tables: "new indexes",
  copy: "a copy",
  new: "a new file",
};

/** The one that loses least. */
function findWayOn(database: string): WayOn {
  const draft = `${database}.repaired`;
  try {
    writeFromTables(database, draft);
    return { kind: "tables" };
  } catch (error) {
    console.warn("[service] More than an index of the service's data is damaged:", error);
  } finally {
    removeDatabase(draft);
  }
  const copy = listDatabaseCopies(database).find(({ path }) => isSound(path));
  return copy ? { kind: "copy", copy } : { kind: "new" };
}

/** Takes over what is in the tables, and makes the indexes anew. Fails when a table is damaged. */
function writeFromTables(database: string, draft: string): void {
  // The service may be at work on the file.
  const source = `${database}.source`;
  try {
    copyFileSync(database, source);
    if (existsSync(`${database}-wal`)) copyFileSync(`${database}-wal`, `${source}-wal`);
    const db = new Database(draft);
    try {
      db.pragma("foreign_keys = OFF");
      db.prepare("ATTACH ? AS damaged").run(source);
      const schema = db.prepare<[], { type: string; name: string; sql: string }>(
        "SELECT type, name, sql FROM damaged.sqlite_schema WHERE sql IS NOT NULL ORDER BY type = 'table' DESC",
      );
      db.transaction(() => {
        for (const { type, name, sql } of schema.all()) {
          db.exec(sql);
          // Without a condition, SQLite would take over the indexes as they are.
          const rows = `SELECT * FROM damaged."${name}" NOT INDEXED WHERE true`;
          if (type === "table") db.exec(`INSERT INTO main."${name}" ${rows}`);
        }
      })();
    } finally {
      db.close();
    }
  } finally {
    removeDatabase(source);
  }
  if (!isSound(draft)) throw new Error("The service's data can't be repaired.");
}

/** An empty file would be taken for an emptied one. */
function makeNew(path: string): void {
  const db = new Database(path);
  db.pragma("user_version = 1");
  db.close();
}

function serviceDamageQuestion(way: WayOn, now: Date, isRunning: boolean): MessageBox {
  const time = way.kind === "copy" ? timeOf(new Date(way.copy.madeAt), now) : "";
  const { rest, button } = {
    tables: { rest: "Everything in it can still be read, and goes into a new one.", button: "Repair" },
    copy: {
      rest: `There is a good copy from ${time}; what was written after that is missing in it.`,
      button: `Open the copy of ${time}`,
    },
    new: { rest: "There is no good copy of it, so these chats would begin anew.", button: "Begin anew" },
  }[way.kind];
  // A start without the service signs nobody in.
  const fault = `The file that holds them is damaged${isRunning ? "" : ", and the studio can’t start without it"}.`;
  return {
    type: "error",
    title: "Corvane Studio",
    message: "The chats of published projects can’t be opened",
    detail: `${fault} ${rest} Your projects are in another file, and the damaged one is kept.`,
    buttons: [button, "Not now"],
    defaultButton: 0,
    cancelButton: 1,
  };
}
