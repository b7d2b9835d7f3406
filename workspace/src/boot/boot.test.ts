/*
 * Builds the page once and then drives three studios in turn over one data folder, so each finds
 * what the one before it left behind. A small script stands in for the browser and completes the
 * sign-in without a person. The order matters: the second studio looks for the first one's
 * projects, track and tempo, and the third begins from the second one's sign-out.
 */
import { chmodSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { buildStudioPage, type DrivenStudio, openStudio } from "./testing/openStudio.ts";

/** Stands for the user's browser, and for the user, who allows this computer. */
const BROWSER = `#!/usr/bin/env node
const page = new URL(process.argv[2]);
const key = new URLSearchParams(page.hash.slice(1)).get("key");
page.hash = "";
const headers = { "Content-Type": "application/json" };
fetch(page, { method: "POST", headers, body: JSON.stringify({ key }) });
`;

let folder: string;
/**
 * Kept outside the test so that a studio left running by a failed step can still be killed at the
 * end.
 */
let studio: DrivenStudio | null = null;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "boot-test-"));
  // The commands that open a link on macOS and on Linux desktops; the script takes the name of the
  // one in use.
  const opener = process.platform === "darwin" ? "open" : "xdg-open";
  writeFileSync(join(folder, opener), BROWSER);
  // Without the executable bit the script could not be run as a command.
  chmodSync(join(folder, opener), 0o755);
  await buildStudioPage(folder);
}, 400_000);

afterAll(async () => {
  studio?.kill();
  // Tried again until it succeeds, since a studio that was just killed may hold or write files for
  // a moment longer.
  await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }));
});

function start(): DrivenStudio {
  // The folder stands first, so the script is found before the system's own command of that name.
  const path = folder + delimiter + process.env.PATH;
  // The same data folder at every start is what carries projects and sign-in from one studio to
  // the next.
  studio = openStudio({ built: folder, data: join(folder, "data"), path });
  return studio;
}

/** What the page has tried against its own policy since it began. */
const BROKEN_POLICY = `new Promise((resolve) => {
  const options = { types: ["csp-violation"], buffered: true };
  const observer = new ReportingObserver((reports) => resolve(reports.map(({ body }) => body.blockedURL)), options);
  observer.observe();
  setTimeout(resolve, 300, []);
})`;

/**
 * Shortcuts use Command on macOS and Control elsewhere.
 */
const MODIFIER = process.platform === "darwin" ? "metaKey" : "ctrlKey";
const PRESS_NEW_PROJECT = `document.body.dispatchEvent(
  new KeyboardEvent("keydown", { key: "n", code: "KeyN", ${MODIFIER}: true, bubbles: true })
)`;
/**
 * Gives undefined while no project is shown, so a waiting check can simply try again.
 */
const OPEN_PROJECT = `document.querySelector("[data-testid=studio-current-project]")?.innerText`;
const POSITION = `document.querySelector("[data-testid=transport-position]").innerText`;
/**
 * Beats since the start, for a position written as bar and beat with four beats to the bar: 1.1
 * gives 4 + 1 - 5 = 0, and 2.3 gives 8 + 3 - 5 = 6.
 */
const BEATS = `Number(${POSITION}.split(".")[0]) * 4 + Number(${POSITION}.split(".")[1]) - 5`;
const OPEN_ACCOUNT_MENU = `document.querySelector("[data-testid=studio-account-trigger]").click()`;
const OPEN_FIRST_PROJECT = `[...document.querySelectorAll(".agent-card")]
  .find(({ innerText }) => innerText.includes("Untitled 1"))
  .click()`;
const TEMPO = `document.querySelector("[aria-label='Tempo in BPM']")`;
/**
 * Inserting text this way fires input events as typing does; setting the field's value directly
 * would not.
 */
const TYPE_TEMPO = `${TEMPO}.focus(); document.execCommand("selectAll"); document.execCommand("insertText", false, "180")`;
/** As an editor does. */
const ADD_TRACK = `(async () => {
  const { invoke } = corvaneDesktop.localProject;
  const { data } = await invoke("localproject/list-catalog-projects");
  const { projectId } = data.find(({ name }) => name === "Untitled 2");
  const trackId = crypto.randomUUID();
  const clip = { id: crypto.randomUUID(), trackId, startBeat: 0, lengthBeats: 64, ravoscript: "N: C4 @1:1 → 64" };
  const ops = [
    { type: "track.create", track: { id: trackId, name: "Piano", presetId: "Saw Wave" } },
    { type: "clip.create", clip },
  ];
  await invoke("localproject/apply-local-mutation", { projectId, clientOpId: crypto.randomUUID(), ops });
})()`;

// Three studios start here, one after the other.
it("opens without a question, comes back to the project, and signs out and in", async () => {
  const first = start();
  await first.shows("No projects yet", "Welcome to Corvane Studio");
  // Violations from before this call count too, because the observer asks for buffered reports.
  // The empty list comes from the timer, after 300 ms without any.
  expect(await first.inPage(BROKEN_POLICY)).toEqual([]);
  await first.press("Skip tour");
  await first.inPage(PRESS_NEW_PROJECT);
  await first.press("Create project ↵");
  await first.shows("Track 1");
  await first.inPage(PRESS_NEW_PROJECT);
  await first.press("Create project ↵");
  await vi.waitFor(async () => expect(await first.inPage(OPEN_PROJECT)).toBe("Untitled 2"));
  await first.inPage(ADD_TRACK);
  // Another device has deleted it since this one heard of it.
  const deleted = JSON.stringify({ projectId: crypto.randomUUID(), name: "Deleted elsewhere" });
  // Puts a project into the local list under a random id; the next studio must no longer show it.
  await first.inPage(`corvaneDesktop.localProject.invoke("localproject/merge-cloud-backed-discovery", ${deleted})`);
  // Nobody presses Enter after it.
  await first.inPage(TYPE_TEMPO);
  // The tempo field is still being edited here, so leaving has to store the typed value for the
  // next start to find 180.
  await first.quit();

  const second = start();
  await second.shows("Untitled 1", "Piano");
  expect(await second.inPage("document.body.innerText")).not.toContain("Deleted elsewhere");
  // The project that was open at quitting comes back, although the other one was created earlier.
  expect(await second.inPage(OPEN_PROJECT)).toBe("Untitled 2");
  expect(await second.inPage(`${TEMPO}.value`)).toBe("180");
  await second.press("Play");
  // A lower bound, because playback runs on between two looks at the position.
  await vi.waitFor(async () => expect(await second.inPage(BEATS)).toBeGreaterThanOrEqual(2));
  await second.press("Stop");
  await vi.waitFor(async () => expect(await second.inPage(POSITION)).toBe("1.1"));
  // Changes the open project before signing out, which the third studio relies on after signing in
  // again.
  await second.inPage(OPEN_FIRST_PROJECT);
  await vi.waitFor(async () => expect(await second.inPage(OPEN_PROJECT)).toBe("Untitled 1"));
  await second.shows("Track 1");
  await second.inPage(OPEN_ACCOUNT_MENU);
  await second.press("Sign out");
  await second.shows("Sign in to Corvane");
  // No project's name may stay visible once the user has signed out.
  expect(await second.inPage("document.body.innerText")).not.toContain("Untitled");
  await second.quit();

  const third = start();
  // Signing out has to outlast a restart.
  await third.shows("Sign in to Corvane");
  await third.press("Sign in with browser");
  await third.shows("Track 1");
  // Signing in leads back to the project that was open at sign-out.
  expect(await third.inPage(OPEN_PROJECT)).toBe("Untitled 1");
  await third.press("Hide side panel");
  await third.press("File Browser");
  await third.shows("Browse your sounds");
  await third.press("Settings");
  await third.shows("Appearance");

  const scripts = join(folder, "renderer", "assets");
  // The file is found by pattern, as its name has a changing part between the beginning and the
  // extension.
  const page = join(scripts, readdirSync(scripts).find((name) => /^InstrumentManager.*js$/.test(name))!);
  // With its script moved away, the instruments view can't be loaded, which brings up the page for
  // a stopped studio.
  renameSync(page, `${page}.gone`);
  await third.press("Manage instruments");
  await third.shows("The studio has stopped");
  // Put back before reloading, so that the page finds its files complete again.
  renameSync(`${page}.gone`, page);
  await third.press("Reload");
  await third.shows("Track 1");
  expect(await third.quit()).toBe(true);
}, 600_000);
