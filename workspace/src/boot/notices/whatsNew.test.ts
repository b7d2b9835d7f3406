/*
 * Takes announceUpdate through its cases, with a Map as localStorage and a bridge that hands out
 * the row's content. A row holds the version seen before, the running one, its highlights and
 * those expected in the toast.
 */
import type { WhatsNewContent } from "@corvane/agent";
import { afterEach, expect, it, vi } from "vitest";
import { announceUpdate } from "./whatsNew.ts";

afterEach(() => vi.unstubAllGlobals());

it.each([
  ["the first start", null, "1.4.0", ["Faster"], null],
  ["an update", "1.3.0", "1.4.0", ["Faster"], ["Faster"]],
  ["an update without highlights", "1.3.0", "1.4.0", [], []],
  ["the same version again", "1.4.0", "1.4.0", ["Faster"], null],
  ["a pre-release without highlights", "1.4.0", "1.5.0-beta.1", [], null],
  ["a pre-release with some", "1.4.0", "1.5.0-beta.1", ["Faster"], ["Faster"]],
])("tells of %s", async (_, seen, version, highlights, told) => {
  const stored = new Map(seen ? [["ravo.whatsNew.seenVersion", seen]] : []);
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  const content: WhatsNewContent = {
    version,
    spotlight: null,
    highlights,
    releaseNotesUrl: "",
    previewInDevelopment: false,
  };
  vi.stubGlobal("corvaneDesktop", { whatsNew: { load: async () => content } });
  const announcement = await announceUpdate(version);
  // An empty list and null differ here: the first is an update told without highlights, the second
  // is no announcement.
  expect(announcement && "highlights" in announcement ? announcement.highlights : null).toEqual(told);
  // The running version is kept in each case, also where nothing was told.
  expect([...stored.values()]).toEqual([version]);
});
