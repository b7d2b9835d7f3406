import { join } from "node:path";
import type { MachinePreferences } from "@corvane/agent";
import type { ScriptLine } from "@corvane/page/api/service/testing";
import type { Page } from "playwright-core";
import { openChatPage } from "../../provider/testing/openChatPage.ts";

/** The chat's own test page, with the panel in its place. */
export const openPanelPage = (lines: readonly ScriptLine[], preferences: Partial<MachinePreferences> = {}) =>
  openChatPage(lines, join(import.meta.dirname, "panelPage"), async (page) => {
    await page.addInitScript(provideFiles, preferences);
    await offerModels(page);
  });

/** The scripted model passes for the user's own server, where there is nothing to choose. */
const offerModels = (page: Page) =>
  page.route("**/agent/model-presets", async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: (await response.text()).replaceAll('"local/', '"hosted/') });
  });

/** Runs in the page: files have a path, and the main process takes them. */
function provideFiles(preferences: object) {
  const { corvaneDesktop } = globalThis as unknown as { corvaneDesktop: Record<string, object> };
  corvaneDesktop.userPreferences = { get: async () => preferences, set: async (patch: object) => patch };
  corvaneDesktop.fileBrowser = {
    invoke: async () => ({ ok: true }),
    on: () => () => {},
    getPathForFile: ({ name }: File) => `/music/${name}`,
  };
  corvaneDesktop.chatAttachments = {
    async invoke(channel: string, path: string, target: { attachmentId: string }) {
      if (!channel.endsWith("/attach")) return { ok: true };
      if (path.endsWith("Long.wav")) await new Promise((resolve) => setTimeout(resolve, 1000));
      const data = {
        version: 1,
        kind: "audio",
        attachmentId: target.attachmentId,
        assetId: crypto.randomUUID(),
        fileName: path.slice(path.lastIndexOf("/") + 1),
        mediaType: "audio/wav",
        byteLength: 4,
        summary: { format: "wav", durationSeconds: 65, sampleRate: 48_000, channels: 2 },
      };
      return { ok: true, data };
    },
  };
}
