import { existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { buildOnce } from "./buildOnce.ts";

const BUILT_PAGE = join("dist", "renderer");
const INDEX = join(BUILT_PAGE, "index.html");
const ASSETS = join(BUILT_PAGE, "assets");
const VITE = join("node_modules", "vite", "bin", "vite.js");

/** What the studio's window shows. */
export const buildPage = (): void =>
  buildOnce({
    name: "page",
    sources: ["page", "playback", "editors", "chat", "workspace", "bridge", "packages", "package-lock.json"],
    entryFile: INDEX,
    prepare: forgetOlderBuilds,
    command: [VITE, "build", "workspace", "--outDir", resolve(BUILT_PAGE), "--logLevel", "warn"],
  });

/** The last build's files stay beside the new ones: a studio that runs may still ask for them. */
function forgetOlderBuilds(): void {
  if (!existsSync(INDEX) || !existsSync(ASSETS)) return;
  const lastBuiltAt = statSync(INDEX).mtimeMs;
  for (const name of readdirSync(ASSETS)) {
    const path = join(ASSETS, name);
    if (statSync(path).mtimeMs < lastBuiltAt) rmSync(path, { force: true });
  }
}
