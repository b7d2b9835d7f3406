/*
 * Damages, removes or replaces the database of a real profile in a temporary folder, and checks
 * what opening the profile then offers and what it leaves on the disk. A test usually makes
 * projects through the repository, copies them, closes the repository, harms the file and calls
 * open(), which answers the dialog in the user's place. The repository is shared by the whole
 * module, so it has to be closed before the file is touched from outside, and the folder set
 * before it is first used. Other tests cover the daily copies, damage noticed while the studio
 * runs, and the wording of the question.
 */
import {
  closeSync,
  copyFileSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { join } from "node:path";
import type { MessageBox } from "@corvane/desktop";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { exportFailure } from "../export/index.ts";
import { noteDatabaseDamage } from "../localProject/databaseDamage.ts";
import {
  closeLocalProjectRepository,
  copyDatabaseWhenDue,
  getLocalProjectRepository,
  keepDatabaseCopies,
  onDatabaseDamage,
  setUserDataDirectory,
} from "../localProject/index.ts";
import { serveLocalProject } from "../localProject/localProjectHandlers.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { damageQuestion, offerRestartOnDamage } from "./damagedProfile.ts";
import { openProfile } from "./openProfile.ts";

const DAY = 24 * 60 * 60 * 1000;

let folder: string;
let database: string;
beforeEach(() => {
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  folder = temporaryDirectory();
  database = join(folder, "ravo-local.db");
  setUserDataDirectory(folder);
});
// The repository would otherwise stay open on this test's folder when the next test sets another.
afterEach(() => {
  closeLocalProjectRepository();
  vi.restoreAllMocks();
});

/**
 * The files beside the database are told apart by their names: "copy-" for copies, "damaged" for
 * files set aside, "left-" for logs that didn't belong.
 */
const filesLike = (part: string) => readdirSync(folder).filter((name) => name.includes(part));
const names = async () => (await getLocalProjectRepository().listCatalogProjects()).map(({ name }) => name);

async function makeProject(name: string): Promise<void> {
  await getLocalProjectRepository().createLocalProject({ name });
}
/**
 * A test passes its own time to let days go by without waiting.
 */
const copy = (now?: number) => copyDatabaseWhenDue(getLocalProjectRepository().store.db, now);

/** A way on is chosen by its button's text. */
function open(choice: number | RegExp) {
  // A number is the button's place. A pattern is looked up among the buttons offered, and gives -1
  // when none matches.
  const message = vi.fn(async ({ buttons }: MessageBox) =>
    typeof choice === "number" ? choice : buttons.findIndex((button) => choice.test(button)),
  );
  // This exit only records the call and the process goes on, so a test that quits waits for exit,
  // not for opened.
  const exit = vi.fn();
  const app = { path: () => folder, version: "1.0.0", exit };
  return { message, exit, opened: openProfile({ app, dialogs: { message } } as never) };
}

/**
 * Each of these works on the file itself, so the repository must be closed before.
 */
const DAMAGES: Record<string, () => void> = {
  "cut in half": () => truncateSync(database, Math.floor(statSync(database).size / 2)),
  emptied: () => truncateSync(database, 0),
  "overwritten near its start"() {
    // "r+" writes in place and keeps the length. SQLite's header takes the first 100 bytes and
    // stays whole; bytes 100 to 8099 are overwritten, so the file still looks like a database.
    const file = openSync(database, "r+");
    writeSync(file, Buffer.alloc(8000, 0x5a), 0, 8000, 100);
    closeSync(file);
  },
  "no database any more": () => writeFileSync(database, "x".repeat(10_000)),
};

it.each(Object.entries(DAMAGES))("goes on with the last copy when the file is %s", async (_, damage) => {
  await makeProject("Song");
  // The copy is made between the two projects. Afterwards "Song" alone proves that the copy was
  // opened, and not the damaged file.
  expect(await copy()).toBe(true);
  await makeProject("Later");
  closeLocalProjectRepository();
  damage();
  const damaged = readFileSync(database);

  // Quitting must leave the damaged file byte for byte as it was, so that the next launch can ask
  // again.
  const left = open(/^Quit/);
  await vi.waitFor(() => expect(left.exit).toHaveBeenCalled());
  expect(readFileSync(database)).toEqual(damaged);

  const { message, opened } = open(/^Open the copy/);
  expect(await opened).toEqual({ locked: false });
  expect(message).toHaveBeenCalledOnce();
  expect(await names()).toEqual(["Song"]);
  // The damaged file is kept under another name, and the copy is still there after it was used.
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

it.each(["a backup of the closed studio", "one of the studio's own copies"])(
  "opens %s that was put back after a crash as it is",
  async (kind) => {
    const backup = join(folder, "backup");
    await makeProject("Song");
    await copy();
    if (kind.startsWith("a backup")) {
      closeLocalProjectRepository();
      copyFileSync(database, backup);
    } else copyFileSync(join(folder, filesLike("copy-")[0]!), backup);
    for (const name of ["Waltz", "Lullaby"]) await makeProject(name);
    // The log is read while the database is open, because SQLite normally removes it when the last
    // connection closes.
    const log = readFileSync(`${database}-wal`);
    closeLocalProjectRepository();
    // An older file now lies beside the log of later work, as after a crash. Playing that log into
    // it would mix two states, so it has to be set aside whole, and "Waltz" and "Lullaby" must not
    // appear.
    copyFileSync(backup, database);
    writeFileSync(`${database}-wal`, log);

    const { message, opened } = open(0);
    expect(await opened).toEqual({ locked: false });
    expect(message).not.toHaveBeenCalled();
    expect(await names()).toEqual(["Song"]);
    expect(filesLike("left-").map((name) => readFileSync(join(folder, name)))).toEqual([log]);
  },
);

it("keeps what an earlier build has written in a closed file before it was killed", async () => {
  await makeProject("Song");
  closeLocalProjectRepository();
  const earlier = new Database(database);
  earlier.pragma("journal_mode = WAL");
  earlier.exec("CREATE TABLE work (text)");
  // Both files are read while the connection is open and put back after close() has cleared up.
  // That gives the state a killed process leaves: a table that exists only in the log.
  const [file, log] = [database, `${database}-wal`].map((path) => readFileSync(path));
  earlier.close();
  writeFileSync(database, file!);
  writeFileSync(`${database}-wal`, log!);
  expect(await open(0).opened).toEqual({ locked: false });
  // An empty answer is the proof here: without the log's content the table would be missing and
  // the query would throw.
  expect(getLocalProjectRepository().store.db.prepare("SELECT * FROM work").all()).toEqual([]);
});

it("works beside another program that has the closed file open", async () => {
  await makeProject("Song");
  closeLocalProjectRepository();
  // The second connection stays open while the studio opens, writes and closes the same file.
  const viewer = new Database(database);
  viewer.exec("CREATE TABLE notes (text)");
  expect(await open(0).opened).toEqual({ locked: false });
  await makeProject("Waltz");
  closeLocalProjectRepository();
  viewer.close();
  expect(await open(0).opened).toEqual({ locked: false });
  expect(await names()).toEqual(expect.arrayContaining(["Song", "Waltz"]));
  // The log of a program that shares the file belongs to it, and must not be taken for a leftover.
  expect(filesLike("left-")).toEqual([]);
});

// Without it, an older SQLite in another program deletes the log as soon as it closes the file.
it.runIf(process.platform === "linux")("holds its lock on the file for as long as that is open", async () => {
  await makeProject("Song");
  // Linux lists a lock by device and inode. The colon and the space enclose the number, so that
  // inode 12 isn't found in 112.
  expect(readFileSync("/proc/locks", "utf8")).toContain(`:${statSync(database).ino} `);
});

it("copies the projects once a day, keeps two copies, and never one that is damaged", async () => {
  await makeProject("Song");
  const start = Date.now();
  const made = [];
  // Half a day after the first copy none is due. The copy of day 2 is the third, so that of day 0
  // goes and those of days 1 and 2 stay.
  for (const days of [0, 0.5, 1, 2]) made.push(await copy(start + days * DAY));
  expect(made).toEqual([true, false, true, true]);
  const copies = [1, 2].map((days) => `ravo-local.db.copy-${start + days * DAY}`);
  expect(filesLike("copy-")).toEqual(copies);

  const { db } = getLocalProjectRepository().store;
  // Without unsafe mode SQLite's defensive setting would refuse the change to its schema table.
  // The table is then led to page 3 as its root, which the check before a copy must notice.
  db.unsafeMode(true);
  db.exec("PRAGMA writable_schema = ON; UPDATE sqlite_schema SET rootpage = 3 WHERE name = 'project_state'");
  await expect(copy(start + 3 * DAY)).rejects.toThrow("damaged");
  // A refused copy must not cost an older good one.
  expect(filesLike("copy-")).toEqual(copies);
});

it("goes on copying when the clock was set back by days", async () => {
  await makeProject("Song");
  const start = Date.now();
  const made = [];
  // Day 0 comes after day 11, so the copies there lie in the future. They mustn't hold back a new
  // one: 0 is copied, 0.1 is too soon after it, and 1 is due again. At the end only 0 and 1
  // remain.
  for (const days of [10, 11, 0, 0.1, 1]) made.push(await copy(start + days * DAY));
  expect(made).toEqual([true, true, true, false, true]);
  expect(filesLike("copy-")).toEqual([0, 1].map((days) => `ravo-local.db.copy-${start + days * DAY}`));
});

it("copies the projects also when something is written all the time", async () => {
  await makeProject("Song");
  const { db } = getLocalProjectRepository().store;
  // Only the intervals are false. Other timers stay real, so the copying itself can go on.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  try {
    keepDatabaseCopies(db);
    for (let look = 0; look < 60; look += 1) {
      expect(filesLike("copy-")).toEqual([]);
      // This changes no content but still counts as a write. With one before each of the 60 steps
      // of 30 seconds, the database is never quiet for longer than that in half an hour.
      db.exec("UPDATE project_state SET project_id = project_id");
      vi.advanceTimersByTime(30_000);
    }
  } finally {
    vi.useRealTimers();
  }
  // Only names that end in the digits of a time count, so a file with a further ending isn't taken
  // for a copy.
  await vi.waitFor(() => expect(filesLike("copy-").filter((name) => /\d$/.test(name))).toHaveLength(1));
});

it("keeps a damaged file that has no copy, and goes on with what can be read in it", async () => {
  await makeProject("First");
  const repository = getLocalProjectRepository();
  const { catalog } = await repository.createLocalProject({ name: "Second" });
  // 20,000 lines of 15 characters make 300,000, far more than all else in the file. Cutting it in
  // half therefore hits "Second" and leaves "First" readable.
  const track = { name: "Fills the end of the file", ravoscript: "N: C4 @1:1 → 1\n".repeat(20_000) };
  const edit = { projectId: catalog.projectId, clientOpId: "long", ops: [{ type: "track.create", track }] } as const;
  await repository.applyLocalMutation(edit);
  closeLocalProjectRepository();
  DAMAGES["cut in half"]();
  const damaged = readFileSync(database);

  // With no copy there are just two buttons, so 1 is "Quit".
  const left = open(1);
  await vi.waitFor(() => expect(left.exit).toHaveBeenCalled());
  expect(readFileSync(database)).toEqual(damaged);

  const { message, opened } = open(0);
  expect(await opened).toEqual({ locked: false });
  expect(message.mock.lastCall?.[0]).toMatchObject({
    detail: expect.stringContaining("“First” can still be read, but not “Second”."),
    buttons: ["Open what can be read", "Quit"],
  });
  expect(await names()).toEqual(["First"]);
  expect(filesLike("damaged").map((name) => readFileSync(join(folder, name)))).toEqual([damaged]);

  closeLocalProjectRepository();
  // Now nothing at all can be read, so the only way on is an empty start. The file set aside
  // earlier must survive that, which makes two.
  DAMAGES["no database any more"]();
  const again = open(0);
  expect(await again.opened).toEqual({ locked: false });
  expect(again.message.mock.lastCall?.[0].buttons).toEqual(["Begin anew", "Quit"]);
  expect(filesLike("damaged")).toHaveLength(2);
});

it("takes from the copy only what can't be read in the damaged file, unless the user wants all of it", async () => {
  await makeProject("Song");
  await copy();
  // "Later" exists only in the damaged file, so both names at the end show that the two sources
  // were joined.
  await makeProject("Later");
  closeLocalProjectRepository();
  DAMAGES["overwritten near its start"]();
  const { message, opened } = open(0);
  expect(await opened).toEqual({ locked: false });
  expect(message.mock.lastCall?.[0].buttons).toEqual([
    expect.stringMatching(/^Open (it|these), the rest from the copy$/),
    expect.stringMatching(/^Open the copy of today/),
    "Quit",
  ]);
  // The names are sorted because their order isn't what is tested.
  expect((await names()).sort()).toEqual(["Later", "Song"]);
});

it("finds damage within a project's text, which the database doesn't see", async () => {
  await makeProject("Song");
  expect(await copy()).toBe(true);
  const repository = getLocalProjectRepository();
  // The JSON is cut after 99 characters and ends in control characters. To SQLite this is ordinary
  // text, so only parsing it shows the damage.
  repository.store.db.exec(
    "UPDATE project_state SET working_snapshot_json = substr(working_snapshot_json, 1, 99) || char(1, 2, 3)",
  );
  // A day later a copy is due again, so the call reaches the check instead of answering false.
  await expect(copy(Date.now() + DAY)).rejects.toThrow("damaged");
  closeLocalProjectRepository();

  const tell = vi.fn();
  onDatabaseDamage(database, tell);
  const serve = serveLocalProject(getLocalProjectRepository, () => {}, { deepChecks: true });
  const [{ projectId }] = await getLocalProjectRepository().listCatalogProjects();
  await expect(serve("localproject/get-project-state", [projectId])).rejects.toThrow(
    "The file that holds your projects",
  );
  expect(tell).toHaveBeenCalledOnce();
  closeLocalProjectRepository();

  // The copy was made before the text was spoiled, so the project can be read from it.
  expect(await open(/^Open the copy/).opened).toEqual({ locked: false });
  expect(await getLocalProjectRepository().getProjectState(projectId)).toMatchObject({ projectId });
});

it("takes a file whose disk was removed for gone, not for damaged, and restarts once it is back", async () => {
  await makeProject("Song");
  // The first answer leaves the disk away, so the question has to come again. The second brings
  // the file back, and only then may the studio restart.
  const answers = [() => {}, () => renameSync(`${database}.away`, database)];
  const message = vi.fn(async (_: MessageBox) => {
    answers.shift()!();
    return 0;
  });
  const restart = vi.fn();
  offerRestartOnDamage(database, { app: { restart }, dialogs: { message } } as never);
  const answer = (fault: object) => {
    // The handler gets its repository from this function, so every request fails with the given
    // fault.
    const fail = () => {
      throw Object.assign(new Error(), fault);
    };
    return serveLocalProject(fail, () => {}, { deepChecks: true })("localproject/get-project-state", ["any"]);
  };
  // What Node.js says of a new project's folder on a disk that has become read-only.
  const path = join(folder, "projects", "new", "assets");
  const refusal = { code: "ENOENT", syscall: "mkdir", path };
  await expect(answer(refusal)).rejects.toThrow("can’t be written to");
  // The same refusal has to be read differently now: before, the database was still there and the
  // disk merely read-only; now the file itself is missing.
  renameSync(database, `${database}.away`);
  await expect(answer(refusal)).rejects.toThrow("connect it again");
  expect(exportFailure("mix", "render_failed").message).toContain("connect it again");
  // Even an error that speaks of damage counts as a missing disk while the file is gone, so
  // nothing may be noted as suspected.
  await expect(answer({ code: "SQLITE_CORRUPT" })).rejects.toThrow("connect it again");
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce());
  expect(message.mock.calls.map(([box]) => box.message)).toEqual(Array(2).fill("Your projects’ folder is gone"));
  expect(filesLike("suspected")).toEqual([]);
});

it("offers no copy that has the same damage", async () => {
  await makeProject("Song");
  const { db } = getLocalProjectRepository().store;
  db.unsafeMode(true);
  // Two indexes that have each other's entries, as many as before.
  const indexes = "('idx_local_project_catalog_lifecycle_updated', 'idx_local_project_catalog_opened')";
  // Taking each root from the sum of both exchanges them: with 5 and 8 the sum is 13, so 5 becomes
  // 8 and 8 becomes 5.
  db.exec(`PRAGMA writable_schema = ON;
    UPDATE sqlite_schema SET rootpage = (SELECT sum(rootpage) FROM sqlite_schema WHERE name IN ${indexes}) - rootpage
    WHERE name IN ${indexes}`);
  // The check before a copy doesn't see this damage, so the copy carries it too.
  expect(await copy()).toBe(true);
  onDatabaseDamage(database, () => {});
  // The damage is reported as a failed query would report it. Opening then has a reason to look
  // deeper, and must not offer the copy.
  noteDatabaseDamage(Object.assign(new Error(), { code: "SQLITE_CORRUPT_INDEX" }));
  closeLocalProjectRepository();

  const left = open(1);
  await vi.waitFor(() => expect(left.exit).toHaveBeenCalled());
  expect(left.message.mock.lastCall?.[0].buttons).toEqual(["Open what can be read", "Quit"]);
  expect(await open(0).opened).toEqual({ locked: false });
  expect(await names()).toEqual(["Song"]);
});

it("names the projects that neither the damaged file nor the copy has", () => {
  const readable = { saved: ["Song"], lost: ["Waltz", "Lullaby"], fromFirst: 1 };
  const { detail } = damageQuestion({ copy: { madeAt: 0 }, readable, isGone: false, folder }, new Date());
  expect(detail).toContain("Missing in both: “Waltz” and “Lullaby”.");
});

it("says how old the copy is", () => {
  // Months count from 0, so this is 9 May, 10:00, and the 3 below is April.
  const now = new Date(2026, 4, 9, 10);
  const readable = { saved: [], lost: [], fromFirst: 0 };
  const buttons = (...time: [number, number, number, number, number]) =>
    damageQuestion({ copy: { madeAt: new Date(...time).getTime() }, readable, isGone: false, folder }, now).buttons[0];
  // Minutes are filled up to two digits, hours are not.
  expect(buttons(2026, 4, 9, 9, 5)).toBe("Open the copy of today, 9:05");
  expect(buttons(2026, 4, 8, 18, 40)).toBe("Open the copy of yesterday, 18:40");
  expect(buttons(2026, 3, 30, 18, 40)).toBe("Open the copy of 30 April, 18:40");
});
