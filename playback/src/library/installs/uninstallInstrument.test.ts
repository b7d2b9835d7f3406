/*
 * Removes all instruments while one of them is still being downloaded, with the cache, the network
 * and the store replaced by objects in memory. One file is held back by a promise, which fixes the
 * moment at which the removal happens.
 */
import { afterEach, expect, it, vi } from "vitest";
import { instrumentInstallService as installs } from "./instrumentInstallService.ts";

// Any method can be called on this store. It has no installs to begin with and keeps nothing, so
// the records live in memory alone.
vi.mock("./installStore.ts", () => ({
  installStore: new Proxy({}, { get: (_, name) => async () => (name === "getAllInstalls" ? [] : undefined) }),
}));

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it("leaves an instrument alone that is being downloaded while all others are removed", async () => {
  vi.spyOn(console, "debug").mockImplementation(() => {});
  const files = new Map<string, Response>();
  const cache = {
    // A response's body can be read only once, so each reader gets a copy.
    match: async (address: string) => files.get(address)?.clone(),
    put: async (address: string, file: Response) => void files.set(address, file),
    delete: async (address: string) => files.delete(address),
  };
  vi.stubGlobal("caches", { open: async () => cache });
  const last = Promise.withResolvers<void>();
  const instruments = ["Organ", "Piano"].map((id) => ({
    id,
    samples: ["C4", "C5"].map((name) => ({ path: `${id}/${name}.wav`, midiNote: 60 })),
  }));
  vi.stubGlobal("fetch", async (address: string) => {
    if (address.includes("manifest.json")) return Response.json({ version: 4, instruments });
    if (address.endsWith("Piano/C5.wav")) await last.promise;
    return new Response("12345");
  });

  await installs.install("Organ");
  const download = installs.install("Piano");
  // The user would be asked whether to download it.
  expect(installs.isOnItsWay("Piano")).toBe(true);
  // One of Piano's two files has arrived, which makes 50 percent.
  await vi.waitFor(() => expect(installs.getInstallRecord("Piano")?.downloadProgress).toBe(50));
  await installs.uninstallAllDownloaded();
  last.resolve();
  await download;
  await installs.verifyDownloadedInstalls();
  expect(installs.getAllInstallRecords().map(({ instrumentId, status }) => [instrumentId, status])).toEqual([
    ["Piano", "installed"],
  ]);
  // Both are Piano's, including the one that had arrived before the removal.
  expect(files.size).toBe(2);

  const heard: boolean[] = [];
  installs.subscribe(() => heard.push(installs.isOnItsWay("Unheard Of")));
  await expect(installs.install("Unheard Of")).rejects.toThrow("No installable samples");
  // When listeners hear of the failure, the instrument must no longer count as awaited.
  expect(heard).toEqual([false]);
});
