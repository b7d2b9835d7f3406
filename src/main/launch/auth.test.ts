/*
 * Tests the handlers that registerAuthIpc registers for the installation id and the sign-in
 * secrets, with a fresh temporary folder and a credential storage backed by a Map. Each start
 * loads the modules anew, so a second start within a test plays a second run of the studio, and
 * only what lies in the folder or the Map can outlast the first. Requests go through ask, whose
 * sender passes the check, or askAsStranger, whose sender fails it.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CredentialStorage } from "@corvane/desktop";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "auth-test-"));
  // The installation id's store warns when its file can't be used; the mock keeps that out of the
  // test output.
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * An absent name answers null. While isUsable answers false, each call rejects with "no keyring"
 * before it touches the Map.
 */
function createStorage(entries: Map<string, string>, isUsable = () => true): CredentialStorage {
  const attempt = async <Answer>(work: () => Answer): Promise<Answer> => {
    if (!isUsable()) throw new Error("no keyring");
    return work();
  };
  return {
    get: (name) => attempt(() => entries.get(name) ?? null),
    set: (name, value) => attempt(() => void entries.set(name, value)),
    delete: (name) => attempt(() => void entries.delete(name)),
  };
}

/** The channels of a process that has just started. */
async function start(credentials = createStorage(new Map())) {
  // Has to come before the imports: modules such as installationId.ts keep their opened store in a
  // variable, which would otherwise carry over from the previous start.
  vi.resetModules();
  const { setUserDataDirectory } = await import("../localProject/userDataDirectory.ts");
  const { registerAuthIpc } = await import("./registerAuthIpc.ts");
  const { createSignInSecrets } = await import("./signInSecrets.ts");
  // Set through the module just loaded, since an instance imported before the reset would hold a
  // folder that the new handlers don't see.
  setUserDataDirectory(folder);
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const onAuthToken = vi.fn();
  registerAuthIpc({
    requests: { handle: (name, handler) => void handlers.set(name, handler as never) },
    secrets: createSignInSecrets(credentials, folder),
    assertTrustedSender({ sender }) {
      if (!sender) throw new Error("Untrusted");
    },
    onAuthToken,
    onSignInPage() {},
  });
  return {
    onAuthToken,
    // Async, so that a handler's synchronous throw also arrives as a rejection.
    ask: async (channel: string, ...args: unknown[]) => handlers.get(channel)!({ sender: {} }, ...args),
    askAsStranger: async (channel: string, ...args: unknown[]) => handlers.get(channel)!({ sender: null }, ...args),
  };
}

describe("the installation id", () => {
  const askTwice = async () => {
    const { ask } = await start();
    const id = await ask("get-installation-id");
    expect(await ask("get-installation-id")).toBe(id);
    expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
    return id;
  };

  it("is kept, unless it was no id of ours", async () => {
    const first = await askTwice();
    expect(await askTwice()).toBe(first);
    // The pattern takes small hex letters only, so the same id in capitals counts as foreign and
    // is replaced.
    writeFileSync(join(folder, "auth.json"), JSON.stringify({ installationId: String(first).toUpperCase() }));
    expect(await askTwice()).not.toBe(String(first).toUpperCase());
  });

  it("doesn't hold up the studio when its file is damaged", async () => {
    // Cut short, so it can't be parsed. The id made in its place must be stored, as the next start
    // has to answer the same one.
    writeFileSync(join(folder, "auth.json"), '{"installationId": "4');
    const id = await askTwice();
    expect(await askTwice()).toBe(id);
  });

  it("lasts for one run when its file can be neither read nor written", async () => {
    // A link to itself: following it ends in an error instead of a file, so each start has to make
    // an id of its own.
    symlinkSync("auth.json", join(folder, "auth.json"));
    const id = await askTwice();
    expect(await askTwice()).not.toBe(id);
    rmSync(folder, { recursive: true });
    // With a file in the folder's place, no path below it can be opened or created.
    writeFileSync(folder, "a file where the folder should be");
    await askTwice();
  });
});

describe("the secrets of a sign-in", () => {
  it("go into the protected storage, and to the asset client", async () => {
    const entries = new Map<string, string>();
    const { ask, onAuthToken } = await start(createStorage(entries));
    expect(await ask("get-auth-token")).toBeUndefined();
    expect(await ask("set-auth-token", "access")).toEqual({ success: true });
    expect(await ask("set-refresh-token", "refresh")).toEqual({ success: true });
    // A new run on the same Map, so the secrets can only come from the storage.
    const next = await start(createStorage(entries));
    expect(await next.ask("get-auth-token")).toBe("access");
    expect(await next.ask("get-refresh-token")).toBe("refresh");
    expect(await next.ask("set-auth-token", "")).toEqual({ success: true });
    expect(await next.ask("set-refresh-token", null)).toEqual({ success: true });
    expect(entries.size).toBe(0);
    // Only the auth token is passed on, not the refresh token, and clearing it arrives as null.
    expect([...onAuthToken.mock.calls, ...next.onAuthToken.mock.calls]).toEqual([["access"], [null]]);
  });

  it("hold for this run when the storage takes none, which the page is told", async () => {
    const { ask, onAuthToken } = await start(createStorage(new Map(), () => false));
    // Nothing has been set in this run yet, so the read depends on the storage and fails with it.
    await expect(ask("get-refresh-token")).rejects.toThrow("no keyring");
    for (const [channel, secret] of [
      ["auth-token", "access"],
      ["refresh-token", "refresh"],
    ]) {
      expect(await ask(`set-${channel}`, secret)).toEqual({ success: false, error: "no keyring" });
      expect(await ask(`get-${channel}`)).toBe(secret);
      expect(await ask(`set-${channel}`, null)).toEqual({ success: false, error: "no keyring" });
      // The clearing is remembered as well: the read answers undefined, where asking the storage
      // would reject as above.
      expect(await ask(`get-${channel}`)).toBeUndefined();
    }
    expect(onAuthToken.mock.calls).toEqual([["access"], [null]]);
    // The token must not end up in a plain file instead, so whatever lies in the folder is
    // searched for it.
    expect(
      readdirSync(folder)
        .map((name) => readFileSync(join(folder, name), "utf8"))
        .join(),
    ).not.toContain("access");
  });

  it("end with the sign-out, however slow the sign-in before it was stored", async () => {
    const entries = new Map<string, string>();
    const storage = createStorage(entries);
    const slow = Promise.withResolvers<void>();
    const { ask } = await start({
      ...storage,
      set: (name, value) => slow.promise.then(() => storage.set(name, value)),
    });
    // Both calls are made before the first can be stored. If that late set landed after the
    // delete, the Map would still hold the token.
    const answers = [ask("set-auth-token", "access"), ask("set-auth-token", null)];
    slow.resolve();
    await Promise.all(answers);
    expect(entries.size).toBe(0);
  });

  it("are no stranger's business", async () => {
    // The storage starts with an entry, so that a change or a deletion by the stranger would show
    // in the comparison below.
    const entries = new Map([[`authToken of ${folder}`, "access"]]);
    const { askAsStranger, onAuthToken } = await start(createStorage(entries));
    expect(await askAsStranger("get-auth-token")).toBeNull();
    expect(await askAsStranger("get-refresh-token")).toBeNull();
    expect(await askAsStranger("set-auth-token", "mine")).toEqual({ success: false });
    expect(await askAsStranger("set-refresh-token", "mine")).toEqual({ success: false });
    expect(entries).toEqual(new Map([[`authToken of ${folder}`, "access"]]));
    expect(onAuthToken).not.toHaveBeenCalled();
  });
});
