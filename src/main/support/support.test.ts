/*
 * Puts questions to the support channels as the page would, and checks the whole answers. `serve`
 * catches the handler that a register function adds, so the tests need no window or real
 * messaging. The diagnostic tests use real files in a temporary folder, the project tests a test
 * store with a made-up bundle format, and the choice of available assets is called directly with a
 * fake repository.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectAsset } from "@corvane/agent";
import type { PageRequest } from "@corvane/desktop";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { initStudioDiagnostics } from "../diagnostics/studioDiagnostics.ts";
import { seedProjectState } from "../localProject/repository/projectSeed.ts";
import { getProjectState } from "../localProject/repository/projectState.ts";
import { openTestStore } from "../localProject/testing/openTestStore.ts";
import { PROJECT_ID, testAsset, testClip, testId, testSnapshot } from "../localProject/testing/projects.ts";
import { setUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { type BundleAsset, loadAvailableBundleAssets } from "./bundleAssets.ts";
import { registerSupportDiagnosticBundleIpc } from "./diagnosticBundle.ts";
import { type ProjectBundleSources, registerSupportProjectBundleIpc } from "./projectBundle.ts";
import { registerSupportRuntimeInfoIpc, resolveSupportUpdateChannel } from "./runtimeInfo.ts";

const MIB = 1024 * 1024;

let folder: string;
// A new folder for each test, also set as the user data directory, keeps files of one test from
// reaching the next.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "support-test-"));
  setUserDataDirectory(folder);
  // The code under test logs what it leaves out, which would clutter the output of tests that
  // provoke failures.
  for (const method of ["debug", "warn"] as const) vi.spyOn(console, method).mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/** How the page asks over the one channel that `register` adds. */
function serve(register: (options: { requests: never; assertTrustedSender: (request: PageRequest) => void }) => void) {
  // Does nothing until `register` replaces it. Only the latest handler is kept, which is enough
  // for one channel.
  let handler: (request: object, ...args: unknown[]) => unknown = () => {};
  register({
    requests: { handle: (_: string, given: typeof handler) => (handler = given) } as never,
    // Stands in for the real check: a request whose sender is null is refused.
    assertTrustedSender({ sender }) {
      if (!sender) throw new Error("not the studio");
    },
  });
  // Each question is asked twice, first without a sender, so that every test using `serve` also
  // proves that its channel checks who asks.
  return async (...args: unknown[]) => {
    // The async wrapper turns a handler that throws at once into a rejection, so both ways of
    // failing satisfy `rejects`.
    await expect((async () => handler({ sender: null }, ...args))()).rejects.toThrow("not the studio");
    return handler({ sender: {} }, ...args);
  };
}

describe("the runtime information", () => {
  it("tells which studio runs where", async () => {
    const app = { version: "1.2.0", isPackaged: false, path: () => folder };
    // `requests` moves into the desktop object, where this register function looks for it; the
    // sender check stays beside it.
    const ask = serve(({ requests, ...rest }) =>
      registerSupportRuntimeInfoIpc({
        desktop: { app, requests, engineVersion: async () => "Browser/1.2" } as never,
        ...rest,
      }),
    );
    expect(await ask()).toEqual({
      version: "1.2.0",
      isPackaged: false,
      updateChannel: "dev",
      shellVersion: process.versions.node,
      engineVersion: "Browser/1.2",
      installationId: expect.stringMatching(/^[0-9a-f-]{36}$/),
      os: process.platform,
      arch: process.arch,
    });
  });

  // Each row changes only what it needs in an installed, stable studio. The first shows that "dev"
  // wins over a chosen nightly, the last three that channel, version or feed address is enough
  // alone, in upper or lower case.
  it.each([
    [{ isPackaged: false, chosenChannel: "nightly" }, "dev"],
    [{}, "stable"],
    [{ chosenChannel: "nightly" }, "nightly"],
    [{ version: "1.3.0-Nightly.1" }, "nightly"],
    [{ updateUrl: "https://updates.example/NIGHTLY" }, "nightly"],
  ] as const)("names the channel of %j: %s", (facts, channel) => {
    const installed = { version: "1.2.0", updateUrl: null, isPackaged: true, chosenChannel: "stable" } as const;
    expect(resolveSupportUpdateChannel({ ...installed, ...facts })).toBe(channel);
  });
});

describe("the diagnostic bundle", () => {
  it("is the log of this run, with the newest crash dump that is small enough", async () => {
    const ask = serve(registerSupportDiagnosticBundleIpc);
    const empty = { schemaVersion: 1, eventCount: 0, events: [], consoleTail: "", crashDumps: [] };
    // Has to be asked before `initStudioDiagnostics` below, while there is no log yet.
    expect(await ask()).toMatchObject(empty);

    const dumps = join(folder, "dumps");
    mkdirSync(dumps);
    const store = initStudioDiagnostics(join(folder, "logs"), dumps);
    store.appendConsoleLog({ source: "main", level: "error", message: "It broke." });
    // Sets the file times by hand, in seconds, because files written in quick succession might not
    // differ enough to be put in order.
    const addDump = (name: string, content: Buffer, time: number) => {
      writeFileSync(join(dumps, name), content);
      utimesSync(join(dumps, name), time, time);
    };
    // The newest dump has 3 MiB and is over the limit of 2 MiB, and the next has no bytes. Both
    // are listed, yet neither can be attached.
    addDump("huge.dmp", Buffer.alloc(3 * MIB), 400);
    addDump("empty.dmp", Buffer.alloc(0), 300);
    const bundle = await ask();
    expect(bundle).toMatchObject({ crashDumps: [{ filename: "huge.dmp" }, { filename: "empty.dmp" }] });
    expect(bundle).not.toHaveProperty("crashDumpAttachment");
    // Two dumps now fit, and 200 is later than 100, so this one must win. Its four bytes are
    // "ZHVtcA==" in Base64.
    addDump("small.dmp", Buffer.from("dump"), 200);
    addDump("older.dmp", Buffer.from("old"), 100);
    expect(await ask()).toMatchObject({
      consoleTail: expect.stringContaining("It broke."),
      crashDumpAttachment: { filename: "small.dmp", contentBase64: "ZHVtcA==" },
    });
  });
});

describe("the project bundle", () => {
  // By default there is no media type and the path ends in ".bin", so an asset counts as audio
  // only where a test says so.
  const asset = (assetId: string, byteLength: number, fields: Partial<BundleAsset> = {}): BundleAsset => {
    return { assetId, byteLength, contentHash: "", absolutePath: `/${assetId}.bin`, ...fields };
  };

  /** Bundles take the bytes of their assets and 1000 more, and hold the names of what they are made of. */
  const ask = (name: string, assets: BundleAsset[], changed: Partial<ProjectBundleSources> = {}) => {
    const store = openTestStore();
    seedProjectState(store, testSnapshot({}, { name }));
    // The sum starts at 1000, so a bundle without assets has 1000 bytes.
    const size = (included: readonly BundleAsset[]) => included.reduce((sum, { byteLength }) => sum + byteLength, 1000);
    const askChannel = serve((options) =>
      registerSupportProjectBundleIpc({
        readProjectState: async (id) => getProjectState(store, id),
        loadAssets: async () => assets,
        projectedByteLength: (_snapshot, included) => size(included),
        async buildBundle(_snapshot, included, projectName) {
          const content = Buffer.alloc(size(included), " ");
          // Writes the names over a buffer filled with spaces, which keeps the size right.
          // Trimming the decoded text then leaves just the names, in the order in which the assets
          // were chosen.
          content.write([projectName, ...included.map(({ assetId }) => assetId)].join());
          return content;
        },
        ...changed,
        ...options,
      }),
    );
    // The spaces around the default id show that the handler trims it.
    return async (input: unknown = { projectId: ` ${PROJECT_ID} ` }) => {
      const bundle = (await askChannel(input)) as { contentBase64: string } | undefined;
      return bundle && { ...bundle, contentBase64: Buffer.from(bundle.contentBase64, "base64").toString().trim() };
    };
  };

  it("takes along what fits: other files before audio, small ones before large", async () => {
    // The photos tie in size, go by id and take 2 MiB together; loop brings that to 4 MiB. Film is
    // over the limit of 8 MiB by itself, and take's 7 MiB no longer fit beside the others. Two are
    // omitted, but neither stops the rest from being chosen.
    const assets = [
      asset("take", 7 * MIB, { mediaType: "Audio/WAV" }),
      asset("loop", 2 * MIB, { absolutePath: "/loop.AIFF" }),
      asset("photo b", 1 * MIB),
      asset("photo a", 1 * MIB),
      asset("film", 9 * MIB),
    ];
    const byteLength = 4 * MIB + 1000;
    expect(await ask("Song", assets)()).toEqual({
      fileName: "Song.corbundle",
      contentBase64: "Song,photo a,photo b,loop",
      byteLength,
      omittedAssetCount: 2,
    });
  });

  it.each([
    ["", "Corvane Project.corbundle"],
    ["<?>", "project.corbundle"],
    ["a/b:  c...", "ab c.corbundle"],
    ["Mix.RavoBundle", "Mix.RavoBundle"],
  ])("of %j is the file %j", async (name, fileName) => {
    expect(await ask(name, [])()).toMatchObject({ fileName });
  });

  it("is left out of the report when there is none", async () => {
    const fail = async () => {
      throw new Error("broken");
    };
    // Failing to load assets costs the assets only: the project still goes out, and none count as
    // omitted because none were known.
    expect(await ask("Song", [], { loadAssets: fail })()).toMatchObject({
      contentBase64: "Song",
      omittedAssetCount: 0,
    });
    expect(await ask("Song", [], { buildBundle: fail })()).toBeUndefined();
    expect(await ask("Song", [], { readProjectState: fail })()).toBeUndefined();
    // One byte less than the 1000 of a bare project.
    expect(await ask("Song", [], { maxBytes: 999 })()).toBeUndefined();
    const askFor = ask("Song", []);
    // In turn: no object, no id, an id that trims to nothing, an id under which no project was
    // seeded, and a path instead of an id.
    for (const input of [null, {}, { projectId: " " }, { projectId: testId(9) }, { projectId: "../data" }]) {
      expect(await askFor(input)).toBeUndefined();
    }
  });

  it("holds only files that are as the project expects them, and no prompts", async () => {
    // The clips are out of order on purpose: asset 4 must come before asset 5 in the result,
    // whatever the order in the project.
    const clips = [5, 4, 6, 7].map((number) => testClip({ id: testId(10 + number), asset: testAsset(number) }));
    const row = (number: number, fields: object = {}) =>
      ({ ...testAsset(number), localState: "present", mediaType: "audio/wav", ...fields }) as ProjectAsset;
    // Row 6 has no file here, and row 8 belongs to no clip. Row 7 looks present but fails when
    // verified. That leaves 4 and 5.
    const rows = [
      row(4),
      row(5, { generatedProvenance: { provider: "generator", prompt: "a secret song" } }),
      row(6, { localState: "missing" }),
      row(7),
      row(8),
    ];
    // Gives back the expected hash and size, as for an undamaged file, except for asset 7.
    const verifyAsset = vi.fn(async (_project: string, assetId: string, expected: object) => {
      if (assetId === testId(7)) throw new Error("damaged");
      return { ...(expected as { contentHash: string; byteLength: number }), absolutePath: `/${assetId}` };
    });
    const sources = { repository: { listProjectAssets: async () => rows }, verifyAsset };
    const assets = await loadAvailableBundleAssets(sources, PROJECT_ID, testSnapshot({ clips }));
    const file = (number: number) => ({
      ...testAsset(number),
      absolutePath: `/${testId(number)}`,
      mediaType: "audio/wav",
    });
    // The provider of the generated sound stays, but its prompt is gone.
    expect(assets).toEqual([file(4), { ...file(5), provenance: { provider: "generator" } }]);
    const { contentHash, byteLength } = testAsset(4);
    expect(verifyAsset.mock.calls[0]).toEqual([PROJECT_ID, testId(4), { contentHash, byteLength }]);
  });
});
