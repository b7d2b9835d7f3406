import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { UpdateEvent } from "@corvane/agent";
import type { Page } from "playwright-core";
import {
  type ServiceProgram,
  startServiceProgram,
  stopServiceProgram,
} from "../../api/service/testing/serviceProgram.ts";
import { signInStudio } from "../../api/service/testing/studio.ts";
import { buildTestPages } from "../../testing/index.ts";

/** Stands in for the main process, which then can be slow, or fail. */
export interface MachineStore {
  /**
   * Replaced by a new object at each set, so a test that wants the latest state must read it from
   * the store again.
   */
  preferences: unknown;
  /** Before each answer; what it throws fails the call. */
  before: (call: "get" | "set") => Promise<void>;
}

interface OpenSettingsOptions {
  readonly machine?: MachineStore;
  /** A new one, unless given. */
  readonly userId?: string;
  readonly hash?: string;
  readonly width?: number;
  readonly height?: number;
}

export interface SettingsHarness {
  /** The built page's folder, for the real studio. */
  readonly built: string;
  readonly service: ServiceProgram;
  open(options?: OpenSettingsOptions): Promise<Page>;
  /** What the service keeps of the user's settings. */
  readAccount(userId: string): Promise<unknown>;
  close(): Promise<void>;
}

/** The settings' own page in the machine's browser, signed in at a real service. */
export async function openSettingsHarness(): Promise<SettingsHarness> {
  const pages = await buildTestPages(join(import.meta.dirname, "settingsPage"));
  const service = await startServiceProgram();
  return {
    built: pages.built,
    service,
    async open({
      machine = { preferences: undefined, before: async () => {} },
      userId = randomUUID(),
      hash = "",
      width = 1440,
      height = 900,
    } = {}) {
      // The session belongs to userId, so opening twice with the same id reaches the same account.
      const session = JSON.stringify(await service.askAsOwner("/local/session", { userId }));
      return pages.open({
        address: hash,
        viewport: { width, height },
        async prepare(page) {
          await page.exposeFunction("askMachine", async (call: "get" | "set", patch?: object) => {
            // Runs ahead of the change, so a call that it rejects leaves the preferences as they
            // were.
            await machine.before(call);
            // A patch is merged key by key: { theme: "paper" } with { a: 1 } keeps the theme.
            // Undefined preferences spread to nothing, so the first patch makes the object.
            if (call === "set") machine.preferences = { ...(machine.preferences as object), ...patch };
            return machine.preferences;
          });
          // The function is sent to the page as source text and can use nothing from this module,
          // so address and session go along as plain data.
          await page.addInitScript(provideBridge, { url: service.url, session });
        },
      });
    },
    async readAccount(userId) {
      // Signs in on its own and asks the service, so the answer shows what was stored and not what
      // an open page believes.
      const { api } = await signInStudio(service, userId);
      return (await api.getUserSettings()).settings;
    },
    async close() {
      // Pages go first, so none is left talking to a stopped service.
      await pages.close();
      await stopServiceProgram(service);
    },
  };
}

/** Runs in the page, before its own scripts. */
function provideBridge({ url, session }: { url: string; session: string }) {
  const page = globalThis as unknown as {
    askMachine(call: string, patch?: object): Promise<unknown>;
    updateListeners: Set<(event: UpdateEvent) => void>;
    corvaneDesktop: object;
  };
  page.updateListeners = new Set();
  page.corvaneDesktop = {
    addresses: { serviceBaseUrl: url, backendUrl: url, backendAnonKey: "studio", siteUrl: url },
    // No auth token is offered, just the session as refresh token, so the page has to sign in with
    // that.
    getAuthToken: async () => null,
    setAuthToken: async () => {},
    getRefreshToken: async () => session,
    setRefreshToken: async () => ({ success: true }),
    getAppVersion: async () => "1.4.0",
    userPreferences: {
      get: () => page.askMachine("get"),
      set: (patch: object) => page.askMachine("set", patch),
    },
    updates: {
      // Listeners are kept in a global set, which lets a test send an update event to the page by
      // calling them. The returned function takes the listener out again.
      onEvent(listener: (event: UpdateEvent) => void) {
        page.updateListeners.add(listener);
        return () => page.updateListeners.delete(listener);
      },
      getState: async () => ({
        event: { status: "IDLE" },
        channel: "stable",
        releaseNotesUrl: "https://site.example/notes",
      }),
      checkForUpdates: async () => {},
      // Confirms the channel asked for but does not keep it; getState says "stable" again at the
      // next opening.
      setChannel: async (channel: string) => ({ event: { status: "IDLE" }, channel }),
      restart: async () => {},
    },
  };
}
