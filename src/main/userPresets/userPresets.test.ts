import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join, sep } from "node:path";
import type { DesktopDialogs, PageRequest } from "@corvane/desktop";
import {
  normalizeSynthPatch,
  type SynthPatch,
  type SynthSampleReference,
  type UserPresetEnvelope,
} from "@corvane/sound-catalog";
import Database from "better-sqlite3";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { closeLocalProjectRepository, getLocalProjectRepository } from "../localProject/localProjectRepository.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { testId } from "../localProject/testing/projects.ts";
import { setUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { wrap } from "./channelAnswer.ts";
import { leakScan } from "./leakScan.ts";
import { closeUserPresetRepository } from "./openUserPresets.ts";
import { registerUserPresetIpc } from "./registerUserPresetIpc.ts";
import { duplicateName } from "./userPresetRepository.ts";

vi.mock("node:fs", async (load) => {
  const files = await load<typeof import("node:fs")>();
  return { ...files, renameSync: vi.fn(files.renameSync) };
});

const PROJECT = testId(1);
const UNKNOWN = testId(99);
const STUDIO = { sender: { isDestroyed: () => false, address: () => "corvaneapp://app/" } } as PageRequest;

let directory: string;
let handlers: Map<string, (request: PageRequest, ...args: unknown[]) => unknown>;
const saveFile = vi.fn<DesktopDialogs["saveFile"]>();
const openFiles = vi.fn<DesktopDialogs["openFiles"]>();

beforeEach(() => {
  vi.resetAllMocks();
  directory = temporaryDirectory();
  setUserDataDirectory(directory);
  handlers = new Map();
  registerUserPresetIpc({
    desktop: {
      app: { path: () => "/documents" } as never,
      dialogs: { saveFile, openFiles } as never,
      requests: { handle: (name: string, handler: never) => void handlers.set(name, handler) } as never,
    },
    getMainWindow: () => null,
    assertTrustedSender: assertTrustedRendererSender,
  });
  onTestFinished(closeLocalProjectRepository);
  onTestFinished(closeUserPresetRepository);
});

/** What the page gets. */
async function ask(name: string, ...args: unknown[]) {
  const answer = await handlers.get(`userPresets/${name}`)!(STUDIO, ...structuredClone(args));
  return structuredClone(answer) as { ok: boolean; value?: unknown; code?: string; message?: string };
}

async function succeed<Value = UserPresetEnvelope>(name: string, ...args: unknown[]): Promise<Value> {
  const answer = await ask(name, ...args);
  expect(answer).toMatchObject({ ok: true });
  return answer.value as Value;
}

/** Oscillators without a sample play a waveform. */
function patchPlaying(oscA?: SynthSampleReference, oscB?: SynthSampleReference): SynthPatch {
  const oscillator = (sampleRef?: SynthSampleReference) => sampleRef && { source: { mode: "sample", sampleRef } };
  return normalizeSynthPatch({ oscA: oscillator(oscA), oscB: oscillator(oscB) });
}

/** A sample of a project, as a track plays it. */
async function projectSample(number: number, bytes = "sound", mediaType?: string): Promise<SynthSampleReference> {
  const sourcePath = join(directory, "take.wav");
  writeFileSync(sourcePath, bytes);
  const assetId = testId(number);
  const repository = getLocalProjectRepository();
  const asset = await repository.importCollectedAsset({ projectId: PROJECT, assetId, sourcePath, mediaType });
  const { contentHash = "", byteLength } = asset;
  return {
    kind: "projectAsset",
    asset: { assetId, contentHash, byteLength, ...(mediaType && { mediaType }) },
    displayName: "My user-presets take",
  };
}

const sampleFiles = () => readdirSync(join(directory, "user-presets"));

describe("the preset library", () => {
  it("keeps a sound with its samples, and brings them into another project", async () => {
    const patch = patchPlaying(await projectSample(2), await projectSample(3, "sound", "audio/x-wav"));
    const preset = await succeed("save", { name: " Warm ", category: "pad", patch });
    expect(preset).toMatchObject({ name: "Warm", category: "pad", revision: "1" });
    expect(sampleFiles()).toHaveLength(1);
    rmSync(join(directory, "projects"), { recursive: true });

    const applied = await succeed<SynthPatch>("materializeForProject", preset.id, testId(4));
    const assets = await getLocalProjectRepository().listProjectAssets(testId(4));
    expect(assets).toMatchObject([{ byteLength: 5, mediaType: "audio/wav", localState: "present" }]);
    for (const { source } of [applied.oscA, applied.oscB]) {
      expect(source).toMatchObject({
        sampleRef: { kind: "projectAsset", asset: { assetId: assets[0].assetId }, displayName: "My user-presets take" },
      });
    }
  });

  it("lists the last changed first and counts what changes a sound", async () => {
    vi.useFakeTimers({ now: 1000, toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    const input = { name: "a", category: "bass", patch: patchPlaying(), lineage: {} };
    const first = await succeed("save", input);
    const second = await succeed("save", { ...input, name: "B" });
    expect(await succeed("list")).toEqual([first, second]);

    vi.setSystemTime(2000);
    const renamed = await succeed("rename", second.id, "C");
    expect(renamed).toEqual({ ...second, name: "C", updatedAt: "1970-01-01T00:00:02.000Z" });
    expect(await succeed("list")).toEqual([renamed, first]);
    const { category, ...rest } = second;
    const overwritten = await succeed("overwrite", second.id, { name: "D", patch: patchPlaying() });
    expect(overwritten).toEqual({ ...rest, name: "D", revision: "2", updatedAt: renamed.updatedAt });

    const copy = await succeed("duplicate", first.id);
    expect(copy).toMatchObject({ name: "a copy", revision: "1", lineage: { copiedFromUserPresetId: first.id } });
    await succeed("delete", first.id);
    expect(await succeed("get", first.id)).toBeNull();
    expect(await succeed("list")).toHaveLength(2);
  });

  it("still lists the others when one can't be read", async () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const broken = await succeed("save", { name: "Broken", patch: patchPlaying() });
    const sound = await succeed("save", { name: "Sound", patch: patchPlaying() });
    const db = new Database(join(directory, "ravo-local.db"));
    const lineage = JSON.stringify({ factoryPresetId: "no.longer.there" });
    db.prepare("UPDATE user_presets SET lineage_json = ? WHERE id = ?").run(lineage, broken.id);
    db.close();
    expect(await succeed("list")).toEqual([sound]);
    const reason = "Unknown factory lineage id: no.longer.there";
    expect(warn).toHaveBeenCalledExactlyOnceWith(
      `[local-project] skipped 1 unreadable user preset(s): ${broken.id}: ${reason}`,
    );
    expect(await ask("get", broken.id)).toEqual({ ok: false, code: "UNSUPPORTED_SCHEMA", message: reason });
  });

  it("waits on Windows until a virus scanner has read a sample, which can't get its name before", async () => {
    const platform = Object.getOwnPropertyDescriptor(process, "platform")!;
    onTestFinished(() => void Object.defineProperty(process, "platform", platform));
    const patch = patchPlaying(await projectSample(2));
    Object.defineProperty(process, "platform", { ...platform, value: "win32" });
    const refuse = () => {
      throw Object.assign(new Error("EPERM"), { code: "EPERM" });
    };
    for (let scans = 0; scans < 3; scans++) vi.mocked(renameSync).mockImplementationOnce(refuse);
    await succeed("save", { name: "Warm", patch });
    expect(sampleFiles()).toHaveLength(1);
  });

  it("says how to mend a sample that was lost or damaged, and mends it with the next save", async () => {
    const patch = patchPlaying(await projectSample(2));
    const preset = await succeed("save", { name: "Warm", patch });
    const file = join(directory, "user-presets", sampleFiles()[0]);
    for (const [damage, code, fault] of [
      [() => rmSync(file), "NOT_FOUND", "missing"],
      [() => writeFileSync(file, "noise"), "INVALID_PATCH", "damaged"],
    ] as const) {
      damage();
      const message = expect.stringMatching(new RegExp(`${fault} on this computer.*save its sound as a new one`));
      expect(await ask("export", preset.id)).toMatchObject({ ok: false, code, message });
      expect(await ask("materializeForProject", preset.id, PROJECT)).toMatchObject({ ok: false, code, message });
      await succeed("save", { name: "Again", patch });
      expect(readFileSync(file, "utf8")).toBe("sound");
      expect(sampleFiles()).toHaveLength(1);
    }
    expect(saveFile).not.toHaveBeenCalled();
  });

  it("refuses a sample that isn't on this device", async () => {
    const reference = await projectSample(2);
    rmSync(join(directory, "projects"), { recursive: true });
    expect(await ask("save", { name: "Warm", patch: patchPlaying(reference) })).toEqual({
      ok: false,
      code: "PROJECT_ASSET_UNSUPPORTED",
      message: `Project asset ${testId(2)} is not available locally to save as a user preset.`,
    });
    expect(await succeed("list")).toEqual([]);
  });

  it.each([
    ["Warm", "Warm copy"],
    [`${"a".repeat(74)} bcdef`, `${"a".repeat(74)} copy`],
    [`${"a".repeat(74)}🎹bcdef`, `${"a".repeat(74)} copy`],
  ])("names a copy of %s", (name, copy) => {
    expect(duplicateName(name)).toBe(copy);
  });
});

describe("preset files", () => {
  it("carry a preset to another library, whatever it and its file are called", async () => {
    const patch = patchPlaying(await projectSample(2), await projectSample(3, "sound", "audio/x-wav"));
    const preset = await succeed("save", { name: "relative_path", patch });
    // Where a file's name can hold a backslash, it's a character like any other.
    const fileName = `my user-presets${sep === "/" ? "\\" : ""}.ravopreset`;
    const file = join(directory, fileName);
    writeFileSync(file, "an older one");
    saveFile.mockResolvedValue(file);
    expect(await succeed("export", preset.id)).toEqual({ canceled: false, fileName });
    expect(saveFile).toHaveBeenCalledWith(
      {
        title: "Export user preset",
        button: "Export",
        startPath: join("/documents", "relative_path.ravopreset"),
        filters: [{ name: "Corvane preset", extensions: ["ravopreset"] }],
      },
      null,
    );

    closeUserPresetRepository();
    closeLocalProjectRepository();
    const elsewhere = join(directory, "elsewhere");
    mkdirSync(elsewhere);
    setUserDataDirectory(elsewhere);
    openFiles.mockResolvedValue([file]);
    const { envelope } = await succeed<{ envelope: UserPresetEnvelope }>("import");
    const again = await succeed<{ envelope: UserPresetEnvelope }>("import");
    expect(envelope).toMatchObject({
      name: "relative_path",
      payload: preset.payload,
      lineage: { copiedFromUserPresetId: preset.id },
    });
    expect(new Set([preset.id, envelope.id, again.envelope.id]).size).toBe(3);
    expect(readdirSync(join(elsewhere, "user-presets"))).toHaveLength(1);
    expect(openFiles).toHaveBeenCalledWith(
      {
        title: "Import user preset",
        button: "Import",
        kind: "file",
        filters: [{ name: "Corvane preset", extensions: ["ravopreset"] }],
      },
      null,
    );
  });

  it("are checked before anything is kept", async () => {
    const file = join(directory, "broken.ravopreset");
    openFiles.mockResolvedValue([file]);
    writeFileSync(file, "{");
    expect(await ask("import")).toMatchObject({ message: "User preset file is not valid JSON." });

    const preset = await succeed("save", { name: "Warm", patch: patchPlaying(await projectSample(2)) });
    saveFile.mockResolvedValue(file);
    await succeed("export", preset.id);
    const exported = readFileSync(file, "utf8");
    writeFileSync(file, exported.replace(btoa("sound"), btoa("noise")));
    expect(await ask("import")).toMatchObject({
      code: "INVALID_PATCH",
      message: "Imported sample blob hash did not match the file header.",
    });
    expect(await succeed("list")).toEqual([preset]);
  });

  it("say why they can't be written or read", async () => {
    const preset = await succeed("save", { name: "Warm", patch: patchPlaying() });
    const file = join(`${directory}-unplugged`, "Warm.ravopreset");
    saveFile.mockResolvedValue(file);
    openFiles.mockResolvedValue([file]);
    expect(await ask("export", preset.id)).toMatchObject({
      message: expect.stringContaining("folder is no longer there"),
    });
    expect(await ask("import")).toMatchObject({ message: expect.stringContaining("this file is no longer there") });
  });

  it("need not be chosen", async () => {
    const preset = await succeed("save", { name: "Warm", patch: patchPlaying() });
    saveFile.mockResolvedValue(null);
    openFiles.mockResolvedValue([]);
    expect(await succeed("export", preset.id)).toEqual({ canceled: true });
    expect(await succeed("import")).toEqual({ canceled: true });
  });
});

describe("the preset channels", () => {
  const patch = patchPlaying();

  it.each([
    ["list", ["drums"], "UNSUPPORTED_DEVICE", "Unsupported user preset device kind: drums"],
    ["overwrite", [7, {}], "NOT_FOUND", "Unknown user preset: 7"],
    ["rename", [UNKNOWN, 7], "NOT_FOUND", "Invalid user preset rename."],
    ["duplicate", [""], "NOT_FOUND", "Unknown user preset: "],
    ["delete", [], "NOT_FOUND", "Unknown user preset: undefined"],
    [
      "materializeForProject",
      [UNKNOWN, ""],
      "NOT_FOUND",
      "User preset apply requires a user preset id and project id.",
    ],
    ["export", ["x"], "NOT_FOUND", "Unknown user preset: x"],
  ])("%s refuses %j without opening the library", async (name, args, code, message) => {
    expect(await ask(name, ...args)).toEqual({ ok: false, code, message });
    expect(await succeed("get", "a6edc906-2f9f-1fb2-a373-efac406f0ef2")).toBeNull();
    expect(readdirSync(directory)).toEqual([]);
  });

  it.each([
    ["save", [{ name: "a", patch, more: 1 }], "UNSUPPORTED_SCHEMA"],
    ["save", [{ name: "a", patch, lineage: { more: 1 } }], "UNSUPPORTED_SCHEMA"],
    ["save", [{ name: "a", patch, category: "drums" }], "UNSUPPORTED_SCHEMA"],
    ["save", [{ name: " ", patch }], "INVALID_NAME"],
    ["save", [{ name: "a" }], "INVALID_PATCH"],
    ["save", [{ name: "a", patch: { ...patch, oscA: undefined } }], "INVALID_PATCH"],
    ["delete", [UNKNOWN], "NOT_FOUND"],
  ])("%s refuses it", async (name, args, code) => {
    expect(await ask(name, ...args)).toMatchObject({ ok: false, code, message: expect.any(String) });
  });

  it("answer a stranger, and what nobody foresaw, with nothing to learn from", async () => {
    const error = vi.spyOn(console, "error").mockReturnValue();
    const failure = { ok: false, code: "UNSUPPORTED_SCHEMA", message: "User preset request failed." };
    expect(await handlers.get("userPresets/list")!({ sender: null })).toEqual(failure);
    expect(existsSync(join(directory, "user-presets"))).toBe(false);
    writeFileSync(join(directory, "user-presets"), "a file in the folder's place");
    expect(await ask("list")).toEqual(failure);
    expect(error).toHaveBeenCalledTimes(2);
  });

  it("say what only the user can mend", async () => {
    vi.spyOn(console, "error").mockReturnValue();
    const full = Object.assign(new Error("no space left on device, write '/home/me'"), { code: "ENOSPC" });
    const { message } = (await wrap(() => Promise.reject(full))) as { message: string };
    expect(message).toBe("Your disk is full, so this couldn’t be saved. Make room on it, then try again.");
  });

  it("let out no path of the library", () => {
    for (const leak of [{ relative_path: "a" }, { source: "/home/me/User-Presets/a" }, ["ravo-local.db"]]) {
      expect(() => leakScan(leak)).toThrow("User preset IPC leaked library internals.");
    }
  });
});
