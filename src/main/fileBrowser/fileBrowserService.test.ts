/*
 * Runs the service against real temporary folders, with only the store of added folders held in
 * memory. Each test builds its files through openFolder, which adds one folder as the user would
 * and hands back the service, the root's id and a shorthand for listing. From there the tests
 * cover listings, links, refused paths, searches and changes to the list of folders. Tests that
 * need something outside the added folder create it in the surrounding place, or in a second
 * temporary folder that stands for the home directory.
 */
import { mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { FileBrowserService, type FileBrowserServiceOptions } from "./fileBrowserService.ts";
import { type FileBrowserRootsStore, parseStoredFileBrowserRoots, type StoredFileBrowserRoot } from "./rootsStore.ts";
import { createFileBrowserSearchRunner } from "./searchRunner.ts";
import { fileBrowserSuggestionLocations } from "./suggestions.ts";

/**
 * Parent folders are made on the way, so "b/x.wav" also creates "b". The files stay empty, which
 * is enough because these tests go by names and file types, not content.
 */
function makeFiles(folder: string, paths: readonly string[]) {
  for (const path of paths) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), "");
  }
}

/** A folder beside which there is another one that nobody has added. */
async function openFolder(paths: readonly string[], options: Partial<FileBrowserServiceOptions> = {}) {
  // The service answers with real paths, and the system's temporary directory may itself lie
  // behind a link. Resolving it first lets the tests compare paths by plain equality.
  const place = realpathSync(temporaryDirectory());
  const folder = join(place, "samples");
  mkdirSync(folder);
  makeFiles(folder, paths);
  // The list lives in this variable: read gives a fresh array and write replaces the whole list,
  // so a test sees just what the service has written.
  let stored: readonly StoredFileBrowserRoot[] = [];
  const store: FileBrowserRootsStore = {
    read: async () => [...stored],
    async write(roots) {
      stored = roots;
    },
  };
  // Options come after the store, so a test may replace any of them, the store included.
  const service = new FileBrowserService({ store, ...options });
  const added = await service.addRoot(async () => folder);
  // Narrows the union type too: below this line added.root is known to exist.
  if (added.cancelled) throw new Error("cancelled");
  const list = async (relPath: string) => (await service.listDir(added.root.id, relPath)).entries;
  return { place, folder, service, rootId: added.root.id, list };
}

describe("a listing", () => {
  it("has folders first, then what can be used, as people count", async () => {
    // Three names must vanish: the hidden one, "wav", which has no extension, and the text file.
    // "track 2" has to come before "Track 10", which holds only if digits compare as numbers and
    // case is ignored.
    const names = ["Track 10.wav", "track 2.AIF", "song.MID", "song.midi", ".hidden.wav", "wav", "a.txt", "b/x.wav"];
    const { list } = await openFolder(names);
    expect((await list("./")).map(({ name, kind }) => `${name} ${kind}`)).toEqual([
      "b dir",
      "song.MID midi",
      "song.midi midi",
      "track 2.AIF audio",
      "Track 10.wav audio",
    ]);
    // Empty and "." segments drop out, so the entry's relPath is the tidy "b/x.wav" and not an
    // echo of what was asked.
    expect(await list("b//./")).toEqual([{ name: "x.wav", relPath: "b/x.wav", kind: "audio" }]);
  });

  it("ends after so many entries, in the order of them all", async () => {
    // Created from 2500 down to 1. The cut at 2000 must leave 1 to 2000, which fails if entries
    // are cut in the order of reading and sorted afterwards.
    const names = Array.from({ length: 2500 }, (_, index) => `${2500 - index}.wav`);
    const { service, rootId } = await openFolder(names, { maxEntriesPerDir: 2000 });
    const { entries, truncated } = await service.listDir(rootId, "");
    expect([entries.length, truncated, entries[0]!.name, entries.at(-1)!.name]).toEqual([
      2000,
      true,
      "1.wav",
      "2000.wav",
    ]);
    // A folder that holds exactly as many entries as the limit loses none of them.
    expect(await (await openFolder(["1.wav"], { maxEntriesPerDir: 1 })).list("")).toHaveLength(1);
  });

  it("follows links only within the folder", async () => {
    const { place, folder, service, rootId, list } = await openFolder(["a/kick.wav"]);
    makeFiles(place, ["secret/secret.wav"]);
    // Five links, of which two survive. "out" leads outside the folder, "broken.wav" leads
    // nowhere, and "kick" reaches a usable file but has no extension in its own name. "in" and
    // "named.wav" stay within the folder and are listed.
    symlinkSync(join(place, "secret"), join(folder, "out"));
    symlinkSync(join(folder, "gone"), join(folder, "broken.wav"));
    symlinkSync(join(folder, "a"), join(folder, "in"));
    symlinkSync(join(folder, "a", "kick.wav"), join(folder, "named.wav"));
    symlinkSync(join(folder, "a", "kick.wav"), join(folder, "kick"));
    expect((await list("")).map(({ name }) => name)).toEqual(["a", "in", "named.wav"]);
    expect(await list("in")).toMatchObject([{ relPath: "in/kick.wav" }]);
    // A link resolves to the file behind it, so the caller gets the path of a/kick.wav.
    expect(await service.resolveFilePath(rootId, "named.wav")).toBe(join(folder, "a", "kick.wav"));
    // Both the link itself and a path that goes through it are refused.
    for (const path of ["out", "out/secret.wav"]) {
      await expect(service.listDir(rootId, path)).rejects.toMatchObject({
        code: "path_escape",
        message: "Path escapes folder",
      });
    }
    // One hit only: the search doesn't descend through "in", which would give kick.wav a second
    // time, and it doesn't report the link named "kick".
    expect((await service.search("kick")).results.map(({ relPath }) => relPath)).toEqual(["a/kick.wav"]);
  });

  // The first five are refused for their form alone. "a/../a" would lead back to the folder "a",
  // which exists here, and is refused all the same. "..." is an ordinary name and not a step
  // upwards, so it counts as missing.
  it.each([
    ["a\0", "path_escape", "relPath must not contain NUL"],
    ["/a", "path_escape", "relPath must not be absolute"],
    ["C:\\a", "path_escape", "relPath must not be absolute"],
    ["a/../a", "path_escape", 'relPath must not contain ".."'],
    ["a\\b", "path_escape", 'relPath must use "/" separators'],
    [".hidden/x", "not_found", "Path does not exist"],
    ["...", "not_found", "Path does not exist"],
    ["missing", "not_found", "Path does not exist"],
    ["kick.wav", "not_a_directory", "Path is not a folder"],
  ])("refuses %j", async (path, code, message) => {
    const { service, rootId } = await openFolder(["kick.wav", "a/b.wav"]);
    await expect(service.listDir(rootId, path)).rejects.toMatchObject({ code, message });
  });
});

it("gives out the paths of usable files only", async () => {
  const { service, rootId } = await openFolder(["a.txt", "dir.wav/x.wav"]);
  const resolve = (path: string) => expect(service.resolveFilePath(rootId, path)).rejects;
  // The root itself has no last segment, hence no name to classify. "dir.wav" passes the check of
  // its name and fails only once the disk shows that it is a folder.
  await resolve("").toThrow("Path is not a supported file");
  await resolve("a.txt").toThrow("Path is not a supported file");
  await resolve("dir.wav").toThrow("Path is not a file");
});

describe("a search", () => {
  it("finds all words of a name, whatever their accents and order", async () => {
    const { service, rootId } = await openFolder(["808 Kick.wav", "deep/kick_808.wav", "kick.wav", "Café/Café.wav"]);
    const find = async (query: string) => (await service.search(query)).results.map(({ relPath }) => relPath);
    // Each word has to occur in the name, in any order, so "kick.wav" is no hit for want of "808".
    expect(await find("kick 808")).toEqual(["808 Kick.wav", "deep/kick_808.wav"]);
    // Folders are hits as well as files, and neither case nor accent matters.
    expect(await find("CAFE")).toEqual(["Café", "Café/Café.wav"]);
    expect(await find("  ")).toEqual([]);
    expect((await service.search("deep")).results[0]).toEqual({ name: "deep", relPath: "deep", kind: "dir", rootId });
  });

  it("stops at its limits, and says at which", async () => {
    // Ten hits and one hidden file make eleven items to visit.
    const names = Array.from({ length: 10 }, (_, index) => `kick ${index}.wav`);
    const search = async (maxResults: number, maxVisited: number) => {
      const { service } = await openFolder([...names, ".hidden"], { searchLimits: { maxResults, maxVisited } });
      const { results, stoppedBy } = await service.search("kick");
      return [results.length, stoppedBy];
    };
    // Reaching a limit exactly doesn't count as being stopped: ten results of ten and eleven
    // visits of eleven give null. With nine results allowed, the tenth hit is what stops the
    // search. With ten visits allowed, the hidden file counts too, and the number of hits isn't
    // compared because it depends on whether that file was among the ten.
    expect(await search(10, 11)).toEqual([10, null]);
    expect(await search(9, 11)).toEqual([9, "results"]);
    expect((await search(10, 10))[1]).toBe("visited");
  });

  it("gives way to the page's next one, and ends with the page", async () => {
    const { service } = await openFolder(["kick.wav"]);
    // Stands in for the page's event emitter. The event's name is ignored, so calling every
    // listener in the set acts as the end of the page.
    const listeners = new Set<() => void>();
    const page = {
      id: 1,
      on: (_: string, end: never) => listeners.add(end),
      off: (_: string, end: never) => listeners.delete(end),
    };
    const run = createFileBrowserSearchRunner((query, signal) => service.search(query, signal));
    const search = (id: string) => run(page as never, "kick", id);
    // Both start before either has finished. The earlier one resolves with an empty result instead
    // of rejecting, and only the later one finds the file.
    const [first, second] = await Promise.all([search("1"), search("2")]);
    expect(first).toEqual({ requestId: "1", results: [], stoppedBy: null });
    expect(second.results).toHaveLength(1);
    const third = search("3");
    // Runs before the third search is awaited, so the runner must have registered its listener
    // synchronously. Otherwise the set would be empty here and the search would find kick.wav.
    for (const end of listeners) end();
    expect((await third).results).toEqual([]);
    // Finished and ended searches alike must take their listeners off, or these would pile up on a
    // page that lives long.
    expect(listeners.size).toBe(0);
  });
});

describe("the list of folders", () => {
  it("has each folder once, also when it is reached by a link", async () => {
    const { place, folder, service, rootId } = await openFolder(["a/x.wav"]);
    symlinkSync(folder, join(place, "link"));
    const root = { id: rootId, name: "samples", status: "available" };
    expect(await service.addRoot(async () => join(place, "link"))).toEqual({
      cancelled: false,
      root,
      alreadyAdded: true,
    });
    expect(await service.addRoot(async () => undefined)).toEqual({ cancelled: true });
    // Two additions at once, and both must survive. If each read the list before the other had
    // written, the later write would drop the earlier folder. One lies inside "samples" and one
    // around it, so overlapping folders are allowed.
    await Promise.all([service.addRoot(async () => join(folder, "a")), service.addRoot(async () => place)]);
    expect((await service.listRoots()).map(({ name }) => name)).toEqual(["samples", "a", expect.any(String)]);
    await expect(service.addRoot(async () => join(folder, "a/x.wav"))).rejects.toThrow("Selected path is not a folder");
    await expect(service.addRoot(async () => join(folder, "b"))).rejects.toThrow("Selected folder is not accessible");

    // A folder that has gone stays in the list as "missing" until it is removed. Listing it fails
    // with root_missing before the removal and with root_not_found after it.
    rmSync(folder, { recursive: true });
    expect((await service.listRoots())[0]).toEqual({ ...root, status: "missing" });
    await expect(service.listDir(rootId, "")).rejects.toMatchObject({ code: "root_missing" });
    expect([await service.removeRoot(rootId), await service.removeRoot(rootId)]).toEqual([true, false]);
    await expect(service.listDir(rootId, "")).rejects.toMatchObject({ code: "root_not_found" });
  });

  it("offers the usual places that are there", async () => {
    const home = realpathSync(temporaryDirectory());
    // Documents is named here but not created, so it must not be offered.
    const folders = { home, music: join(home, "Music"), documents: join(home, "Documents") };
    const suggestionLocations = () => fileBrowserSuggestionLocations("darwin", folders);
    const { service } = await openFolder([], { suggestionLocations });
    makeFiles(home, ["Music/x.wav", "Splice/sounds/y.wav"]);
    expect(await service.listSuggestions()).toEqual([
      { id: "splice", name: "Splice" },
      { id: "music", name: "Music" },
    ]);
    expect(await service.addSuggestion("splice")).toMatchObject({ root: { name: "Splice" }, alreadyAdded: false });
    expect(await service.listSuggestions()).toHaveLength(1);
    // This id is known but its folder doesn't exist, whereas "other" isn't an id at all. The two
    // cases have different codes.
    await expect(service.addSuggestion("ableton-user-library")).rejects.toMatchObject({ code: "not_found" });
    await expect(service.addSuggestion("other")).rejects.toMatchObject({ code: "suggestion_not_found" });
    expect(fileBrowserSuggestionLocations("linux", folders).map(({ id }) => id)).toEqual(["music"]);
  });

  it("leaves out what no folder can be", () => {
    const root = { id: "a", path: "/a", addedAt: 1 };
    // The relative path "b" and the missing time are refused, and the last item is dropped because
    // it repeats the first. Of the first item only the known fields remain, without "extra".
    const wrong = [{ ...root, id: "" }, { ...root, id: "b", path: "b" }, { ...root, id: "c", addedAt: null }, root];
    expect(parseStoredFileBrowserRoots([{ ...root, label: "", extra: 1 }, ...wrong])).toEqual([root]);
    expect(parseStoredFileBrowserRoots({})).toEqual([]);
  });
});
