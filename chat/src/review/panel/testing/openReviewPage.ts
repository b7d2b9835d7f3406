import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";
import { openChatPage } from "../../../views/provider/testing/openChatPage.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..");

/** The changes panel over the real store, with an agent that has changed a song in three turns. */
export async function openReviewPage(): ReturnType<typeof openChatPage> {
  const built = mkdtempSync(join(tmpdir(), "review-page-"));
  await build({
    root: join(import.meta.dirname, "reviewPage"),
    configFile: false,
    base: "./",
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "error",
    build: {
      ...{ outDir: built, emptyOutDir: true, minify: false, modulePreload: false, chunkSizeWarningLimit: 10_000 },
      target: "esnext",
    },
  });
  const opened = await openChatPage([]);
  const { page } = opened;
  await page.route(`${new URL(page.url()).origin}/**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.reload();
  return {
    ...opened,
    async close() {
      // A script that is still asked for would be looked for in a folder that is gone.
      await page.unrouteAll({ behavior: "ignoreErrors" });
      await opened.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
