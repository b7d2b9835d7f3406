import { copyFileSync } from "node:fs";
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
  replaceDatabase,
} from "../localProject/index.ts";
import { withSentenceForPeople } from "../localProject/storageFaults.ts";
import { timeOf } from "./damagedProfile.ts";
import type { LocalService } from "./localService.ts";

// The chats of published projects are only in the file of the studio's own service.

const LOOK_EVERY_MS = 5 * 60 * 1000;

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

  async function offerCopy(): Promise<void> {
    if (isTold) return;
    const copy = listDatabaseCopies(database).find(({ path }) => isSound(path));
    // What it can still read is worth more than nothing.
    if (!copy && service.isRunning()) return;
    isTold = true;
    if ((await dialogs.message(serviceDamageQuestion(copy, new Date()))) !== 0) return;
    await service.repair(() => {
      const kept = replaceDatabase(database, (draft) => {
        if (copy) copyFileSync(copy.path, draft);
        else makeNew(draft);
      });
      console.warn(`[service] Went on with ${copy ? `"${copy.path}"` : "a new file"}. Kept: "${kept}".`);
    });
    onRepaired();
  }

  async function copy(): Promise<void> {
    if (!service.isRunning()) return;
    try {
      await copyWhenDue(database, () => service.askAsOwner("/local/copy", {}), isSound);
    } catch (error) {
      console.warn("[service] The service's data weren't copied:", error);
      if (isDatabaseDamage(error)) await offerCopy();
    }
  }

  function report(error: unknown): void {
    console.error("[service] The service's data couldn't be replaced:", error);
    const reason = errorMessage(withSentenceForPeople(error));
    void dialogs.error("The chats of published projects still can’t be opened", `${reason}\n\n${ASKED_AGAIN}`);
  }
  service.onDamage(() => void offerCopy().catch(report));
  setInterval(() => void copy().catch(report), LOOK_EVERY_MS).unref();
}

/** An empty file would be taken for an emptied one. */
function makeNew(path: string): void {
  const db = new Database(path);
  db.pragma("user_version = 1");
  db.close();
}

function serviceDamageQuestion(copy: Pick<DatabaseCopy, "madeAt"> | undefined, now: Date): MessageBox {
  const time = copy && timeOf(new Date(copy.madeAt), now);
  const rest = time
    ? `There is a good copy from ${time}; what was written after that is missing in it.`
    : "There is no good copy of it, so these chats would begin anew.";
  return {
    type: "error",
    title: "Corvane Studio",
    message: "The chats of published projects can’t be opened",
    detail: `The file that holds them is damaged. ${rest} Your projects are in another file, and the damaged one is kept.`,
    buttons: [time ? `Open the copy of ${time}` : "Begin anew", "Not now"],
    defaultButton: 0,
    cancelButton: 1,
  };
}
