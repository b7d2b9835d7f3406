/*
 * Checks the state behind the file browser without a page or a disk: node keys, the folder tree,
 * selection, keyboard actions, search and the texts of notices. The tree tests start from
 * openTree, which puts a fake client over a table of folders that a test may change before it has
 * the tree read again. To settle the order of answers, a test queues promises for the client's
 * next calls and resolves them when it suits. The remaining tests call plain functions with fixed
 * input.
 */
import { EdgeError, type FileBrowserEntry, type FileBrowserListing, type FileBrowserRoot } from "@corvane/agent";
import { expect, test, vi } from "vitest";
import { childKeyUnder, fileBrowserNodeKey, isDescendantKey } from "./state/browserKeys.ts";
import { buildSearchRows } from "./state/browserRows.ts";
import { dragSelectionRows } from "./state/browserSelection.ts";
import { createFileBrowserTree, type FileBrowserTreeClient } from "./state/createFileBrowserTree.ts";
import { folderNotice } from "./state/dirFailure.ts";
import { fileBrowserSearchReducer, initialBrowserSearchState, searchStatusText } from "./state/fileBrowserSearch.ts";
import { treeKeyAction } from "./state/treeKeys.ts";

const root = (id: string, status: FileBrowserRoot["status"] = "available"): FileBrowserRoot => ({
  id,
  name: id,
  status,
});
/**
 * The kind follows from the ending: .wav is audio, .mid is MIDI and anything else a folder, so
 * "Drums/Kicks" needs no further mark.
 */
const entry = (relPath: string): FileBrowserEntry => {
  const name = relPath.split("/").at(-1)!;
  return { relPath, name, kind: name.endsWith(".wav") ? "audio" : name.endsWith(".mid") ? "midi" : "dir" };
};
const listing = (...paths: string[]): FileBrowserListing => ({ entries: paths.map(entry), truncated: false });

/**
 * The keys are root id, colon and path. Drums2 is there because its name begins like Drums without
 * lying in it. Root C has no listing, so reading it fails as not found.
 */
const FOLDERS: Readonly<Record<string, FileBrowserListing>> = {
  "A:": listing("Drums", "Drums2", "hat.wav"),
  "A:Drums": listing("Drums/Kicks", "Drums/snare.wav"),
  "A:Drums/Kicks": listing("Drums/Kicks/kick.wav"),
  "B:": listing("tune.mid"),
};

/** A tree over folders that the test can change, with the first root open. */
async function openTree() {
  // The table is copied, so that a test can replace or delete folders without changing it for the
  // others. The listings themselves are shared and have to be replaced whole.
  const disk = { roots: [root("A"), root("B"), root("C")], folders: { ...FOLDERS } };
  const client = {
    listRoots: vi.fn(async () => disk.roots),
    listSuggestions: vi.fn(async () => []),
    listDir: vi.fn(async (rootId: string, relPath: string) => {
      // Looked up at the time of the call, so a change to the disk shows at the next reading.
      const found = disk.folders[`${rootId}:${relPath}`];
      if (!found) throw new EdgeError({ code: "not_found", message: "" });
      return found;
    }),
    addRoot: vi.fn(),
    addSuggestion: vi.fn(),
    removeRoot: vi.fn(async () => ({ removed: true })),
  };
  const browser = createFileBrowserTree(client as unknown as FileBrowserTreeClient);
  const rows = () => browser.readRows(browser.store.getState().tree).rows;
  // Reads the rows afresh at each call, since a row taken earlier may be out of date. The name
  // must be unique among the visible rows, as the first match is taken.
  const row = (name: string) => rows().find((candidate) => candidate.name === name)!;
  const { operations } = browser;
  browser.open();
  // The roots arrive asynchronously, and the first can't be expanded before its row exists.
  await vi.waitFor(() => expect(rows()).toHaveLength(3));
  await operations.expand(row("A"));
  return {
    disk,
    client,
    browser,
    operations,
    row,
    names: () => rows().map(({ name }) => name),
    state: () => browser.store.getState().tree,
  };
}

test("a key lies in the folders on its way, and in no other", () => {
  // The colon and the slash in the root's id are escaped, so that the one plain colon left
  // separates the id from the path.
  const inRoot = fileBrowserNodeKey("a:b/c", "Drums");
  expect(inRoot).toBe("a%3Ab%2Fc:Drums");
  expect(isDescendantKey("A:Drums", "A:")).toBe(true);
  // A folder that merely begins with the same letters is not inside, and neither is the folder
  // itself.
  expect(["A:Drums/x", "A:Drums2/x", "A:Drums"].map((key) => isDescendantKey(key, "A:Drums"))).toEqual([
    true,
    false,
    false,
  ]);
  // Gives the step just below the named folder on the way to the key, not the key itself.
  expect([childKeyUnder("A:Drums/Kicks/x", "A:"), childKeyUnder("A:Drums/Kicks/x", "A:Drums")]).toEqual([
    "A:Drums",
    "A:Drums/Kicks",
  ]);
});

test("a folder closes over what is open and selected in it, and opens as it was", async () => {
  const { operations, row, names, state } = await openTree();
  await operations.expand(row("Drums"));
  await operations.expand(row("Kicks"));
  operations.click(row("kick.wav"), "single");
  // The focus was on a file that disappears with the fold, so it moves up to the closed folder,
  // and the selection is emptied.
  operations.collapse(row("A"));
  expect(names()).toEqual(["A", "B", "C"]);
  expect(state()).toMatchObject({ focusedKey: "A:", selectedKeys: [], anchorKey: null });
  await operations.expand(row("A"));
  // Drums and Kicks come back open, because closing A didn't forget what was open inside it.
  expect(names()).toEqual(["A", "Drums", "Kicks", "kick.wav", "snare.wav", "Drums2", "hat.wav", "B", "C"]);
});

test("what is gone from the disk is forgotten", async () => {
  const { disk, browser, operations, row, names, state } = await openTree();
  await operations.expand(row("Drums"));
  await operations.expand(row("Kicks"));
  operations.click(row("kick.wav"), "single");
  // Drums vanishes while it is open and a file deep inside it is selected.
  disk.folders["A:"] = listing("Drums2", "hat.wav");
  browser.open();
  await vi.waitFor(() => expect(names()).toEqual(["A", "Drums2", "hat.wav", "B", "C"]));
  // The focus falls back to the nearest folder that is left, and the lost folders are no longer
  // listed as open.
  expect(state()).toMatchObject({ focusedKey: "A:", selectedKeys: [], expanded: { "A:": true } });

  operations.click(row("hat.wav"), "single");
  // Now the root itself can't be read. Its row stays, marked as missing, but all that was known of
  // its content goes.
  delete disk.folders["A:"];
  browser.open();
  await vi.waitFor(() => expect(row("A")).toMatchObject({ missing: true, expandable: false }));
  expect(state()).toMatchObject({ focusedKey: "A:", selectedKeys: [], expanded: {}, dirs: {} });

  operations.click(row("B"), "single");
  await operations.removeRoot("B");
  // The focus passes to the root after the removed one, or, when the last is removed, to the one
  // before it. With no roots left it is null.
  expect(state().focusedKey).toBe("C:");
  await operations.removeRoot("C");
  expect(state().focusedKey).toBe("A:");
  await operations.removeRoot("A");
  expect(state()).toMatchObject({ focusedKey: null, roots: [] });
});

test("only the last request for a folder counts, and none for a closed one", async () => {
  const { client, operations, row, names } = await openTree();
  // Three answers that the test holds back. The first two go to a pair of requests for the same
  // folder, the third to a request that is overtaken by closing it.
  const answers = [1, 2, 3].map(() => Promise.withResolvers<FileBrowserListing>());
  for (const { promise } of answers) client.listDir.mockReturnValueOnce(promise);
  const drums = row("Drums");
  const asked = [operations.expand(drums), operations.expand(drums)];
  // The later request is answered first. The older answer that follows must not replace new.wav
  // with old.wav.
  answers[1]!.resolve(listing("Drums/new.wav"));
  answers[0]!.resolve(listing("Drums/old.wav"));
  await Promise.all(asked);
  expect(names()).toEqual(["A", "Drums", "new.wav", "Drums2", "hat.wav", "B", "C"]);
  const last = operations.expand(drums);
  // Closed while the answer is on its way, so late.wav must not appear or open the folder again.
  operations.collapse(drums);
  answers[2]!.resolve(listing("Drums/late.wav"));
  await last;
  expect(names()).toEqual(["A", "Drums", "Drums2", "hat.wav", "B", "C"]);
});

test("a list of roots that was on its way doesn't take an added one away", async () => {
  const { disk, client, browser, operations, names } = await openTree();
  // Stands for a list of roots that was asked for before D was added and arrives after it.
  const old = Promise.withResolvers<FileBrowserRoot[]>();
  client.listRoots.mockReturnValueOnce(old.promise);
  browser.open();
  const added = root("D", "missing");
  client.addRoot.mockResolvedValueOnce({ cancelled: false, root: added });
  const before = disk.roots;
  // A new array instead of a push, so that the held answer really lacks D.
  disk.roots = [...before, added];
  await operations.addRoot();
  old.resolve(before);
  // One call came from openTree and one is the held one. Two more have to follow, so the outdated
  // list doesn't have the last word.
  await vi.waitFor(() => expect(client.listRoots).toHaveBeenCalledTimes(4));
  await old.promise;
  expect(names()).toContain("D");

  client.addRoot.mockRejectedValueOnce(new EdgeError({ code: "permission_denied", message: "" }));
  await operations.addRoot();
  const notice = "Corvane doesn't have permission to read that folder";
  // The adding flag must be taken back after a failure too, not just after success.
  expect(browser.store.getState()).toMatchObject({ adding: false, notice });
  client.addRoot.mockRejectedValueOnce(new EdgeError({ code: "disk_full", message: "" }));
  await operations.addRoot();
  expect(browser.store.getState().notice).toBe("Couldn't add that folder: your disk is full");
  client.addRoot.mockRejectedValueOnce(new EdgeError({ code: "not_found", message: "" }));
  await operations.addRoot();
  // The folder was chosen a moment ago, so not being found is put down to its name and not to its
  // absence.
  expect(browser.store.getState().notice).toContain("rename it");
});

test("rows are selected in ranges, and keys lead through the tree", async () => {
  const { browser, operations, row, state } = await openTree();
  const { rows } = browser.readRows(state());
  // Works out what a key would do without doing it, so all the presses below start from the same
  // rows.
  const press = (name: string, key: string, shift = false) => {
    const action = treeKeyAction(rows, row(name).key, key, shift);
    return action.type === "none" ? "none" : `${action.type} ${action.row.name}`;
  };
  // Right moves into an open folder, opens a closed one and previews a file.
  expect([press("A", "ArrowRight"), press("Drums", "ArrowRight"), press("hat.wav", "ArrowRight")]).toEqual([
    "move Drums",
    "expand Drums",
    "preview hat.wav",
  ]);
  // Left goes from a child to its parent and closes an open folder. On a closed root there is
  // nowhere left to go.
  expect([press("hat.wav", "ArrowLeft"), press("A", "ArrowLeft"), press("B", "ArrowLeft")]).toEqual([
    "move A",
    "collapse A",
    "none",
  ]);
  expect([press("A", "ArrowUp"), press("C", "End"), press("C", "Home"), press("A", "Delete")]).toEqual([
    ...["none", "none", "move A", "none"],
  ]);
  operations.click(row("Drums"), "single");
  // Moving with the range flag keeps the anchor at Drums and stretches the selection to each row
  // reached.
  for (const name of ["Drums2", "hat.wav"]) operations.move(row(name), true);
  expect(state()).toMatchObject({ anchorKey: "A:Drums", selectedKeys: ["A:Drums", "A:Drums2", "A:hat.wav"] });
  operations.click(row("Drums2"), "toggle");
  // Toggling takes Drums2 out of the selection, yet makes it the anchor for the next range.
  expect(state()).toMatchObject({ anchorKey: "A:Drums2", selectedKeys: ["A:Drums", "A:hat.wav"] });
  const dragged = (name: string) => dragSelectionRows(rows, new Set(state().selectedKeys), row(name)).length;
  // Dragging a selected row takes the whole selection along, here two rows. A row outside it goes
  // alone.
  expect([dragged("hat.wav"), dragged("B")]).toEqual([2, 1]);
});

test("a search keeps its results until the next answer, and tells why there are no more", () => {
  const typed = (state: typeof initialBrowserSearchState, query: string) =>
    fileBrowserSearchReducer(state, { type: "query", query });
  const searching = typed(initialBrowserSearchState, "ki");
  // The second result belongs to a root that isn't in the list below, so it gets no row and isn't
  // counted in the set size.
  const results = [
    { ...entry("Drums/kick.wav"), rootId: "A" },
    { ...entry("kit.wav"), rootId: "gone" },
  ];
  const found = fileBrowserSearchReducer(searching, { type: "received", results, stoppedBy: "results" });
  // A space at the end doesn't change what is searched for, so the finished search stands. A new
  // letter starts another but keeps the old results on view, and a blank query drops them.
  expect(typed(found, "ki ")).toMatchObject({ status: "done", results });
  expect(typed(found, "kic")).toMatchObject({ status: "searching", results });
  expect(typed(found, " ")).toEqual({ ...initialBrowserSearchState, query: " " });
  expect(buildSearchRows(results, [root("A")])).toMatchObject([
    { name: "kick.wav", folderPath: "A/Drums", setSize: 1 },
  ]);
  // With no rows to show, the text says so, even though the search was stopped by its limit on
  // results.
  expect([searchStatusText(searching, 0), searchStatusText(found, 500), searchStatusText(found, 0)]).toEqual([
    "Searching…",
    "Showing the first 500 matches",
    "No matches",
  ]);
});

test("a folder whose name can't be read is said to need another, not to be gone", () => {
  // Both folders fail in the same way, so the name alone decides which text is shown.
  const unopened = { entries: null, truncated: false, loading: false, error: "not_found" } as const;
  expect(folderNotice(unopened, "Drums")?.text).toContain("no longer exists");
  // The replacement character stands where part of the name couldn't be decoded, so the name as
  // read no longer matches the one on disk.
  expect(folderNotice(unopened, "Ch\uFFFDre")?.text).toContain("rename it");
});
