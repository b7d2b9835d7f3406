import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MachinePreferences } from "@corvane/agent";
import type { ScriptLine } from "@corvane/page/api/service/testing";
import { build } from "vite";
import { openChatPage } from "../../provider/testing/openChatPage.ts";

const FIRST_PAINT = join(import.meta.dirname, "..", "..", "..", "..", "..", "page", "src", "theme", "firstPaint");

/** The chat's own test page, with the panel in its place. */
export async function openPanelPage(
  lines: readonly ScriptLine[],
  preferences: Partial<MachinePreferences> = {},
): ReturnType<typeof openChatPage> {
  const built = mkdtempSync(join(tmpdir(), "chat-panel-page-"));
  await build({
    root: join(import.meta.dirname, "panelPage"),
    configFile: false,
    base: "./",
    publicDir: FIRST_PAINT,
    logLevel: "error",
    build: {
      ...{ outDir: built, emptyOutDir: true, minify: false, modulePreload: false, chunkSizeWarningLimit: 10_000 },
      target: "esnext",
    },
  });
  const opened = await openChatPage(lines);
  const { page } = opened;
  await page.addInitScript(provideFiles, preferences);
  await page.route(`${new URL(page.url()).origin}/**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.reload();
  return {
    ...opened,
    async close() {
      await opened.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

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
      const data = {
        ...{ version: 1, kind: "audio", attachmentId: target.attachmentId, assetId: crypto.randomUUID() },
        ...{ fileName: path.slice(path.lastIndexOf("/") + 1), mediaType: "audio/wav", byteLength: 4 },
        summary: { format: "wav", durationSeconds: 65, sampleRate: 48_000, channels: 2 },
      };
      return { ok: true, data };
    },
  };
}
