import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Desktop, MessageBox } from "@corvane/desktop";
import {
  assertNotEmptied,
  checkLocalProfile,
  type DatabaseCopy,
  getLocalProjectRepository,
  isDatabaseDamage,
  isSoundDatabase,
  LOCAL_PROJECT_DB_FILE,
  listDatabaseCopies,
  type ProfileStatus,
  restoreDatabaseCopy,
  retryTransientSqlite,
} from "../localProject/index.ts";

/** Opens the file that holds all projects. If it is damaged, the user may go on with its last copy, or end the studio. */
export async function openProfile({ app, dialogs }: Pick<Desktop, "app" | "dialogs">): Promise<ProfileStatus> {
  const database = join(app.path("userData"), LOCAL_PROJECT_DB_FILE);
  for (;;) {
    try {
      return await retryTransientSqlite(() => open(database, app.version));
    } catch (error) {
      if (!isDatabaseDamage(error)) throw error;
      console.error(`[profile] "${database}" is damaged:`, error);
      const copy = listDatabaseCopies(database).find(({ path }) => isSoundDatabase(path));
      const choice = await dialogs.message(damageQuestion(copy, new Date(), !existsSync(database)));
      if (!copy || choice !== 0) {
        app.exit(1);
        // Nothing may be written to the file while the studio ends.
        return new Promise(() => {});
      }
      console.warn(`[profile] Went on with "${copy.path}". Kept: "${restoreDatabaseCopy(database, copy)}".`);
    }
  }
}

function open(database: string, version: string): ProfileStatus {
  assertNotEmptied(database);
  const status = checkLocalProfile(database, version);
  if (status.locked) {
    console.warn(
      `[profile] Database version ${status.storedDbVersion} is newer than this build supports; ` +
        `last opened by ${status.lastAppVersion ?? "an unknown build"}. The profile stays closed.`,
    );
  } else getLocalProjectRepository();
  return status;
}

export function damageQuestion(
  copy: Pick<DatabaseCopy, "madeAt"> | undefined,
  now: Date,
  isGone: boolean = false,
): MessageBox {
  const box = { type: "none", title: "Corvane Studio", message: "Your projects can’t be opened" } as const;
  const fault = `The file that holds them is ${isGone ? "gone" : "damaged"}.`;
  if (!copy) return { ...box, detail: `${fault} There is no copy of it yet.`, buttons: ["Quit"] };
  const time = timeOf(new Date(copy.madeAt), now);
  return {
    ...box,
    detail:
      `${fault} There is a good copy from ${time}; what you did after that is missing in it.\n\n` +
      "Recordings made since then stay in the folder “projects” next to the copy." +
      (isGone ? "" : " The damaged file is kept there, too."),
    buttons: [`Open the copy of ${time}`, "Quit"],
    defaultButton: 0,
    cancelButton: 1,
  };
}

/** "yesterday, 18:40" */
function timeOf(time: Date, now: Date): string {
  const startOf = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
  const days = Math.round((startOf(now) - startOf(time)) / (24 * 60 * 60 * 1000));
  const day = ["today", "yesterday"][days] ?? time.toLocaleDateString("en-GB", { day: "numeric", month: "long" });
  return `${day}, ${time.getHours()}:${String(time.getMinutes()).padStart(2, "0")}`;
}
