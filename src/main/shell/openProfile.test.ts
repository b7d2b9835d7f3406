import {
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { join } from "node:path";
import type { MessageBox } from "@corvane/desktop";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  closeLocalProjectRepository,
  copyDatabaseWhenDue,
  getLocalProjectRepository,
  keepDatabaseCopies,
  setUserDataDirectory,
} from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { damageQuestion, openProfile } from "./openProfile.ts";

const DAY = 24 * 60 * 60 * 1000;

let folder: string;
let database: string;
beforeEach(() => {
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  folder = temporaryDirectory();
  database = join(folder, "ravo-local.db");
  setUserDataDirectory(folder);
});
afterEach(() => {
  closeLocalProjectRepository();
  vi.restoreAllMocks();
});

const filesLike = (part: string) => readdirSync(folder).filter((name) => name.includes(part));
const names = async () => (await getLocalProjectRepository().listCatalogProjects()).map(({ name }) => name);

async function makeProject(name: string): Promise<void> {
  await getLocalProjectRepository().createLocalProject({ name });
}
const copy = (now?: number) => copyDatabaseWhenDue(getLocalProjectRepository().store.db, now);

function open(choice: number) {
  const message = vi.fn(async (_: MessageBox) => choice);
  const exit = vi.fn();
  const app = { path: () => folder, version: "1.0.0", exit };
  return { message, exit, opened: openProfile({ app, dialogs: { message } } as never) };
}

const DAMAGES: Record<string, () => void> = {
  "cut in half": () => truncateSync(database, Math.floor(statSync(database).size / 2)),
  emptied: () => truncateSync(database, 0),
  "overwritten near its start"() {
    const file = openSync(database, "r+");
    writeSync(file, Buffer.alloc(8000, 0x5a), 0, 8000, 100);
    closeSync(file);
  },
  "no database any more": () => writeFileSync(database, "x".repeat(10_000)),
};

it.each(Object.entries(DAMAGES))("goes on with the last copy when the file is %s", async (_, damage) => {
  await makeProject("Song");
  expect(await copy()).toBe(true);
  await makeProject("Later");
  closeLocalProjectRepository();
  damage();
  const damaged = readFileSync(database);

  const left = open(1);
  await vi.waitFor(() => expect(left.exit).toHaveBeenCalled());
  expect(readFileSync(database)).toEqual(damaged);

  const { message, opened } = open(0);
  expect(await opened).toEqual({ locked: false });
  expect(message).toHaveBeenCalledOnce();
  expect(await names()).toEqual(["Song"]);
  const [kept] = filesLike("damaged");
  expect(readFileSync(join(folder, kept!))).toEqual(damaged);
  expect(filesLike("copy-")).toHaveLength(1);
});

it("goes on with the last copy when the file is gone", async () => {
  await makeProject("Song");
  await copy();
  closeLocalProjectRepository();
  rmSync(database);

  const { message, opened } = open(0);
  expect(await opened).toEqual({ locked: false });
  expect(message.mock.lastCall?.[0].detail).toMatch(/^The file that holds them is gone\. There is a good copy/);
  expect(await names()).toEqual(["Song"]);
});

it("copies the projects once a day, keeps two copies, and never one that is damaged", async () => {
  await makeProject("Song");
  const start = Date.now();
  const made = [];
  for (const days of [0, 0.5, 1, 2]) made.push(await copy(start + days * DAY));
  expect(made).toEqual([true, false, true, true]);
  const copies = [1, 2].map((days) => `ravo-local.db.copy-${start + days * DAY}`);
  expect(filesLike("copy-")).toEqual(copies);

  const { db } = getLocalProjectRepository().store;
  db.unsafeMode(true);
  db.exec("PRAGMA writable_schema = ON; UPDATE sqlite_schema SET rootpage = 3 WHERE name = 'project_state'");
  await expect(copy(start + 3 * DAY)).rejects.toThrow("damaged");
  expect(filesLike("copy-")).toEqual(copies);
});

it("goes on copying when the clock was set back by days", async () => {
  await makeProject("Song");
  const start = Date.now();
  const made = [];
  for (const days of [10, 11, 0, 0.1, 1]) made.push(await copy(start + days * DAY));
  expect(made).toEqual([true, true, true, false, true]);
  expect(filesLike("copy-")).toEqual([0, 1].map((days) => `ravo-local.db.copy-${start + days * DAY}`));
});

it("copies the projects also when something is written all the time", async () => {
  await makeProject("Song");
  const { db } = getLocalProjectRepository().store;
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  try {
    keepDatabaseCopies(db);
    for (let look = 0; look < 60; look += 1) {
      expect(filesLike("copy-")).toEqual([]);
      db.exec("UPDATE project_state SET project_id = project_id");
      vi.advanceTimersByTime(30_000);
    }
  } finally {
    vi.useRealTimers();
  }
  await vi.waitFor(() => expect(filesLike("copy-").filter((name) => /\d$/.test(name))).toHaveLength(1));
});

it("says how old the copy is, and when there is none", () => {
  const now = new Date(2026, 4, 9, 10);
  const buttons = (...time: [number, number, number, number, number]) =>
    damageQuestion({ madeAt: new Date(...time).getTime() }, now).buttons[0];
  expect(buttons(2026, 4, 9, 9, 5)).toBe("Open the copy of today, 9:05");
  expect(buttons(2026, 4, 8, 18, 40)).toBe("Open the copy of yesterday, 18:40");
  expect(buttons(2026, 3, 30, 18, 40)).toBe("Open the copy of 30 April, 18:40");
  expect(damageQuestion(undefined, now)).toMatchObject({
    detail: "The file that holds them is damaged. There is no copy of it yet.",
    buttons: ["Quit"],
  });
});
