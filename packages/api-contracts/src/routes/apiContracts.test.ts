/*
 * Checks the contracts as a whole: that ids match their place in `apiContracts`, that addresses
 * are built and encoded correctly, and that answers are read as the studio expects. No request is
 * sent; sample answers are put straight through the response schemas. The small records at the top
 * are the least that those schemas accept, and the tests spread them and add what they are about.
 */
import { describe, expect, it } from "vitest";
import { buildContractPath } from "./apiContract.ts";
import { apiContracts } from "./apiContracts.ts";
import { collectContractDrift } from "./commonSchemas.ts";
import { FEATURE_FLAGS_OFF, isKnownFeatureFlag, knownFeatureFlags } from "./featureFlags.ts";

const { projects, chats, account, support } = apiContracts;
const PROJECT = { id: "p", name: "Song", revision: 3, userId: "u" };
const CHAT = { id: "c", userId: "u", projectId: "p", createdAt: "", updatedAt: "" };
const PRESET = { id: "quick", label: "Quick", model: "m", modelLabel: "M", override: "none" };

it("names every route by its group and its own name", () => {
  // Walks the groups as they are, so a new contract is covered without a change here. The id has
  // to match because it is what errors show.
  for (const [group, contracts] of Object.entries(apiContracts)) {
    for (const [name, { id }] of Object.entries(contracts)) expect(id).toBe(`${group}.${name}`);
  }
});

describe("an address", () => {
  // A space becomes %20 in the path but + in the query. `fromRevision: 0` is sent although it is
  // falsy, since only undefined and null are left out.
  it("holds the parameters and the query, encoded", () => {
    expect(buildContractPath(projects.get, { params: { projectId: "a/b ?" } })).toBe("/agent/projects/a%2Fb%20%3F");
    expect(
      buildContractPath(projects.listOps, {
        params: { projectId: "p" },
        query: { fromRevision: 0, limit: undefined, since: "a b&c" },
      }),
    ).toBe("/agent/projects/p/ops?fromRevision=0&since=a+b%26c");
  });

  it.each([undefined, "", ".", ".."])("is refused for the project %j, which would make it another route's", (id) => {
    // For undefined the key itself is left out, which tests a forgotten parameter; the other cases
    // pass a value that must be refused.
    const params: Record<string, string> = id === undefined ? {} : { projectId: id };
    expect(() => buildContractPath(projects.remove, { params })).toThrow(
      "projects.remove needs the projectId route param",
    );
  });
});

describe("an answer", () => {
  it("brings the project's layout whole, and once more beside the project's fields", () => {
    const project = projects.get.response.parse({ ...PROJECT, extra: 1, layout: { arrangementZoomBars: 8 } });
    expect(project).toMatchObject({ ...PROJECT, arrangementZoomBars: 8, pianoRollNoteZoom: 1 });
    expect(project.layout).toMatchObject({ version: 1, arrangementZoomBars: 8, pianoRollNoteZoom: 1 });
    // The version stays inside `layout` and isn't spread out with the other fields. `extra` is
    // gone because a zod object strips keys that it doesn't name.
    expect(project).not.toHaveProperty("version");
    expect(project).not.toHaveProperty("extra");
    // Neither an array nor a missing layout counts as a record, so the check fails before
    // `sanitizeProjectLayout` could fill in defaults.
    for (const layout of [[], undefined]) {
      expect(projects.get.response.safeParse({ ...PROJECT, layout }).error?.issues).toMatchObject([
        { path: ["layout"], message: "expected a ProjectLayoutSnapshot" },
      ]);
    }
  });

  it("is accepted with choices that this studio doesn't know, which are told and left out", () => {
    const keys = [
      { provider: "openai", configured: true },
      { provider: "newcomer", configured: true },
    ];
    // The drift is found in the raw answer, so index 1 is the newcomer's place before it was
    // filtered out.
    expect(collectContractDrift(account.providerKeys.response, { keys })).toMatchObject({
      result: { data: { keys: [keys[0]] } },
      drift: [["keys", 1, "provider"]],
    });

    const presets = [{ ...PRESET, id: "odd" }, PRESET, { ...PRESET, id: "deep", available: false }];
    const { result, drift } = collectContractDrift(account.modelPresets.response, { defaultPreset: "none", presets });
    expect(drift).toEqual([["defaultPreset"], ["presets", 0, "id"]]);
    expect(result.data?.defaultPreset).toBeUndefined();
    // "odd" is dropped for its id. A preset without `available` reads as true, and one that says
    // false is still listed.
    expect(result.data?.presets.map(({ id, available }) => [id, available])).toEqual([
      ["quick", true],
      ["deep", false],
    ]);
  });

  it.each([
    [chats.get, { ...CHAT, metadata: null }, CHAT],
    [account.userSettings, {}, {}],
    [account.featureFlags, { flags: { "clips-view": "true", other: true } }, { flags: FEATURE_FLAGS_OFF }],
    [support.report, { ok: false }, undefined],
  ])("%o", ({ response }, answer, read) => {
    const { data } = response.safeParse(answer);
    // Compared as JSON text, so a null that should have been removed shows up, as does another
    // order of keys. The refused report has no data, and `JSON.stringify(undefined)` is undefined
    // on both sides.
    expect(JSON.stringify(data)).toBe(JSON.stringify(read));
  });
});

it("knows one feature flag", () => {
  expect(knownFeatureFlags({ "clips-view": true, other: true })).toEqual({ "clips-view": true });
  expect(["clips-view", "other"].map(isKnownFeatureFlag)).toEqual([true, false]);
});
