/*
 * Asks `servePageFile` for addresses against a small page folder in the temporary directory, and
 * compares status, text and content type. No scheme is registered: the addresses go straight to
 * the function. The files are written once and shared by the tests, so the test that takes the
 * entry away has to put it back.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { servePageFile } from "./rendererProtocol.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "page-files-"));
  mkdirSync(join(folder, "page", "assets"), { recursive: true });
  writeFileSync(join(folder, "secret.txt"), "secret");
  writeFileSync(join(folder, "page", "index.html"), "the page");
  writeFileSync(join(folder, "page", "assets", "main one.JS"), "a script");
  writeFileSync(join(folder, "page", "LICENSE"), "a text");
});
afterAll(() => rmSync(folder, { recursive: true }));

const get = async (address: string) => {
  const answer = await servePageFile(address, join(folder, "page"));
  return [answer.status, await answer.text(), answer.headers.get("content-type")];
};

// Where no file is found, the extension decides: `/projects/7` and the directory `/assets` get the
// page, `/assets/gone.js` a 404. `//` is refused because its segments are all empty, and it
// resolves to the directory itself.
it.each([
  ["corvaneapp://app/", 200, "the page", "text/html"],
  ["ravoapp://app", 200, "the page", "text/html"],
  ["corvaneapp://app/assets/main%20one.JS?v=1", 200, "a script", "application/javascript"],
  ["corvaneapp://app/LICENSE", 200, "a text", "text/plain"],
  ["corvaneapp://app/projects/7", 200, "the page", "text/html"],
  ["corvaneapp://app/assets", 200, "the page", "text/html"],
  ["corvaneapp://app/assets/gone.js", 404, "Not found", "text/plain"],
  ["corvaneapp://other/", 400, "Bad host", "text/plain"],
  ["corvaneapp://app/..%2fsecret.txt", 400, "Bad path", "text/plain"],
  ["corvaneapp://app/assets/..%5c..%5csecret.txt", 400, "Bad path", "text/plain"],
  ["corvaneapp://app/index.html%00.js", 400, "Bad path", "text/plain"],
  ["corvaneapp://app/%E0%A4%A", 400, "Bad path", "text/plain"],
  ["corvaneapp://app//", 400, "Bad path", "text/plain"],
])("%s", async (address, ...answer) => {
  expect(await get(address)).toEqual(answer);
});

it("waits for the page while it is being built, and has only what its content names kept by the browser", async () => {
  const index = join(folder, "page", "index.html");
  // Renamed, not written again, so that the file comes back whole at once. The request begins
  // before that and finds no file.
  renameSync(index, `${index}.new`);
  const answer = get("corvaneapp://app/");
  setTimeout(() => renameSync(`${index}.new`, index), 150);
  expect(await answer).toEqual([200, "the page", "text/html"]);
  const isKept = async (address: string) =>
    (await servePageFile(address, join(folder, "page"))).headers.get("cache-control")?.includes("immutable");
  // `toBe(false)` also demands that the header is there: without one, `isKept` gives undefined.
  expect(await isKept("corvaneapp://app/")).toBe(false);
  expect(await isKept("corvaneapp://app/LICENSE")).toBe(false);
  expect(await isKept("corvaneapp://app/assets/main%20one.JS")).toBe(true);
});
