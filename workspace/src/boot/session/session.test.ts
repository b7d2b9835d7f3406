/*
 * Checks the way from a link, a file or a saved record to an open project, first step by step and
 * then as a whole. The tables for lookupProjectForOpen and resolveStartupProject pass in their
 * sources as arguments, so each row decides alone what the device, the service and the user's past
 * answer. The last two tests run restoreSession against the real stores, with spies on
 * STARTUP_SOURCES in place of those arguments. As the stores outlive a test, both end their
 * restore before they finish.
 */
import type { CatalogEntry, LastOpenProjectRecord } from "@corvane/agent";
import { chatStore } from "@corvane/chat/state";
import { shellStore } from "@corvane/page/appState";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { beforeAll, describe, expect, it, vi } from "vitest";
import { bindAgentStore } from "../agentStore.ts";
import { selectDefaultChat } from "../project/selectDefaults.ts";
import { projectIdFromLaunchUrl } from "./launchUrl.ts";
import { lookupProjectForOpen, type ProjectSources } from "./lookupProject.ts";
import { resolveStartupProject, STARTUP_SOURCES, type StartupSources } from "./resolveStartupProject.ts";
import { restoreSession } from "./restoreSession.ts";

it("finds the project in a link", () => {
  // Input and expectation in one: each key is read as an address, and its value is the id that
  // must come out. "project/p1" has no scheme, so it doesn't parse as an address. The last two
  // decode well and are turned down by sanitizePreferenceId, one for its 257 characters, the other
  // for a line break.
  const ids = {
    "?projectId=p%201": "p 1",
    "?intent=record&project=p1": "p1",
    "?projectId=%E0": null,
    "zuruvoravevuru://project/p1": "p1",
    "zuruvoravevuru://project/p1?projectId=p2": "p2",
    "zuruvoravevuru://auth/callback?projectId=p1": null,
    "https://site.example/?project=p1": "p1",
    "project/p1": null,
    [`?projectId=${"a".repeat(257)}`]: null,
    "?projectId=a%0Ab": null,
  };
  expect(Object.fromEntries(Object.keys(ids).map((url) => [url, projectIdFromLaunchUrl(url)]))).toEqual(ids);
});

/**
 * The spaces around the name show that it is trimmed: " Song " has to come out as "Song".
 */
const entry = (change: Partial<CatalogEntry> = {}) =>
  ({ projectId: "p1", name: " Song ", ownerUserId: "ann", lifecycle: "cloud_backed", ...change }) as CatalogEntry;

describe("whether a project may be opened", () => {
  const project = { id: "p1", name: "", userId: "ann" };
  const song = { open: true, projectId: "p1", projectName: "Song" };
  // The service's project has an empty name, which falls back to "Untitled".
  const unnamed = { ...song, projectName: "Untitled" };
  const refused = { open: false, reason: "refused" };
  // Each row gives what this device knows, what the service answers and the decision. "not asked"
  // stands for rows that the entry alone must settle, by its owner or its lifecycle.
  it.each<[string, CatalogEntry | null, Awaited<ReturnType<ProjectSources["askCloud"]>> | "not asked", object]>([
    ["only here", entry({ lifecycle: "local_only" }), "not asked", song],
    ["held up on its way to the service", entry({ lifecycle: "publish_blocked" }), "not asked", song],
    ["known here, without a network", entry(), { access: "offline" }, song],
    ["deleted on another device, but not here", entry(), { access: "gone" }, song],
    ["of nobody known, and not on the service", entry({ ownerUserId: null }), { access: "gone" }, refused],
    ["withdrawn from the user", entry(), { access: "denied" }, refused],
    ["archived", entry({ lifecycle: "archived" }), "not asked", refused],
    ["somebody else's", entry({ ownerUserId: "bob" }), "not asked", refused],
    ["only on the service", null, { access: "allowed", project }, unnamed],
    ["unknown here, without a network", null, { access: "offline" }, { open: false, reason: "unreachable" }],
    ["unknown everywhere", null, { access: "gone" }, refused],
  ])("%s", async (_, known, cloud, decision) => {
    const askCloud = async () => {
      // Nothing in lookupProjectForOpen catches this, so a needless question to the service fails
      // the row.
      if (cloud === "not asked") throw new Error("The service was asked");
      return cloud;
    };
    const merged: string[] = [];
    const merge = async ({ id }: { id: string }) => void merged.push(id);
    expect(await lookupProjectForOpen("p1", "ann", { readEntry: async () => known, askCloud, merge })).toEqual(
      decision,
    );
    // Compared by identity: the one row that expects the unnamed object itself is the project
    // known only to the service, and just that one may be merged. An entry that is already here
    // must not be merged over.
    expect(merged).toEqual(known || decision !== unnamed ? [] : ["p1"]);
  });
});

describe("what a start shows", () => {
  const view = { rightPanelOpen: true, rightPanelTab: "diffs", viewMode: "workspace" } as const;
  const home = { kind: "home", notice: null, rememberHome: true, forgetSaved: false };
  const failed = {
    kind: "home",
    notice: "Couldn't reopen your last project.",
    rememberHome: false,
    forgetSaved: false,
  };
  const project = (projectId: string, more = {}) => ({
    kind: "project",
    projectId,
    projectName: projectId,
    view: null,
    catalog: null,
    ...more,
  });

  // What a row gives is spread last and so replaces the defaults. A file answers both
  // hasProjectFile and takeProjectFile, which have to agree for it to be opened.
  function sources(given: Partial<StartupSources> & { file?: CatalogEntry; pending?: string[] }): StartupSources {
    const { file, pending = [] } = given;
    return {
      readLaunchUrls: async () => [],
      hasProjectFile: async () => file !== undefined,
      takeProjectFile: async () =>
        file ? { status: "success", projectId: file.projectId, name: file.name, catalog: file } : { status: "none" },
      // Each call uses up one link, as the real one does. With "one" and "two" waiting, "one" is
      // looked up first, then "two" is taken and differs, so it is looked up as well; the next
      // call gives null and "two" stands.
      takePendingProjectId: () => pending.shift() ?? null,
      readPageQuery: () => "",
      readLastOpenProject: async () => null,
      async lookupProject(projectId) {
        if (projectId === "gone") return { open: false, reason: "refused" };
        if (projectId === "far") return { open: false, reason: "unreachable" };
        return { open: true, projectId, projectName: projectId };
      },
      ...given,
    };
  }
  const last = (projectId: string) => async (): Promise<LastOpenProjectRecord> => ({ projectId, view });
  // The sign-in link comes first on purpose: it yields no id and drops out, which leaves "linked"
  // as the first of the links.
  const links = async () => ["zuruvoravevuru://auth/x", "zuruvoravevuru://project/linked"];
  // Without an owner the file counts as the user's own, and its lifecycle is treated as
  // "local_only", so it opens without a question to the service.
  const file = entry({ projectId: "file", name: "file", ownerUserId: null });

  it.each<[string, Parameters<typeof sources>[0], object]>([
    ["the home screen the first time", {}, home],
    ["the last project with its panels", { readLastOpenProject: last("p1") }, project("p1", { view })],
    [
      "home, and forgets what is gone",
      { readLastOpenProject: last("gone") },
      { ...failed, rememberHome: true, forgetSaved: true },
    ],
    ["home, and keeps what can't be reached", { readLastOpenProject: last("far") }, failed],
    ["a file before a link", { file, readLaunchUrls: links }, project("file", { catalog: file })],
    ["a link before the last project", { readLaunchUrls: links, readLastOpenProject: last("p1") }, project("linked")],
    ["the page's own project", { readPageQuery: () => "?project=asked" }, project("asked")],
    ["the latest of the links that came meanwhile", { pending: ["one", "two"] }, project("two")],
    [
      "that a link leads nowhere",
      { pending: ["gone"] },
      { ...failed, notice: "The linked project can't be opened. It was deleted, or it belongs to another account." },
    ],
    [
      "that a link's project can't be reached",
      { pending: ["far"] },
      { ...failed, notice: "The linked project can't be reached now. Check your connection and try again." },
    ],
    [
      "why a file can't be opened",
      { hasProjectFile: async () => true, takeProjectFile: async () => ({ status: "failure", message: "Damaged" }) },
      { ...failed, notice: "Damaged" },
    ],
  ])("%s", async (_, given, resolution) => {
    expect(await resolveStartupProject("ann", sources(given))).toEqual(resolution);
  });
});

beforeAll(bindAgentStore);

it("lets go of what it said of the last project once one is opened", async () => {
  // The spies must be in place before restoreSession runs, because it copies the entries of
  // STARTUP_SOURCES as soon as it starts.
  vi.spyOn(STARTUP_SOURCES, "readPageQuery").mockReturnValue("");
  vi.spyOn(STARTUP_SOURCES, "readLastOpenProject").mockResolvedValue({ projectId: "p1", view: null });
  vi.spyOn(STARTUP_SOURCES, "lookupProject").mockResolvedValue({ open: false, reason: "unreachable" });
  const { promise: restored, resolve: onRestored } = Promise.withResolvers<void>();
  const onNotice = vi.fn();
  const end = restoreSession("ann", { navigate: vi.fn(), onNotice, onRestored });
  await restored;
  // The notice is given before onRestored, so by now it has been recorded.
  expect(onNotice.mock.calls).toEqual([["Couldn't reopen your last project."]]);
  // This and the next call both run before the queued microtask, which then finds "p1" loading for
  // the first time and clears the notice.
  sessionStore.setState({ projectId: "p1" });
  initializationStore.getState().setBootstrapStatus("loading");
  await vi.waitFor(() => expect(onNotice).toHaveBeenLastCalledWith(null));
  // Ended before the project is emptied, so that this restore no longer reacts to the change.
  end();
  sessionStore.setState({ projectId: "" });
});

it("brings the panels back as they were, but for what the user has chosen while the project was loading", async () => {
  const view = { rightPanelOpen: true, rightPanelTab: "diffs", viewMode: "workspace" } as const;
  vi.spyOn(STARTUP_SOURCES, "readPageQuery").mockReturnValue("");
  vi.spyOn(STARTUP_SOURCES, "readLastOpenProject").mockResolvedValue({ projectId: "p1", view });
  vi.spyOn(STARTUP_SOURCES, "lookupProject").mockResolvedValue({ open: true, projectId: "p1", projectName: "Song" });
  const { promise: restored, resolve: onRestored } = Promise.withResolvers<void>();
  const end = restoreSession("ann", { navigate: vi.fn(), onNotice: vi.fn(), onRestored });
  await restored;
  // The restore noted how the panels stood when it opened the project. These two settings are
  // changed after that, so they differ from the note and count as the user's choice. That holds
  // only while the store begins with other values than the ones set here.
  const { setViewMode, setRightPanelOpen } = shellStore.getState();
  setViewMode("falling-notes");
  setRightPanelOpen(false);
  const chat = { id: "c1", projectId: "p1", userId: "ann", title: "", createdAt: "", updatedAt: "" };
  chatStore.setState({ availableChats: [chat] });
  selectDefaultChat();
  initializationStore.getState().setBootstrapStatus("ready");
  // The three settings are handled in one synchronous run, so once the saved tab is back the other
  // two have been decided as well.
  await vi.waitFor(() => expect(shellStore.getState().rightPanelTab).toBe("diffs"));
  expect(shellStore.getState()).toMatchObject({ viewMode: "falling-notes", rightPanelOpen: false });
  end();
});
