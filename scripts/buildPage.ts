import { join, resolve } from "node:path";
import { buildOnce } from "./buildOnce.ts";

const BUILT_PAGE = join("dist", "renderer");
const VITE = join("node_modules", "vite", "bin", "vite.js");

/** What the studio's window shows. */
export const buildPage = (): void =>
  buildOnce({
    name: "page",
    sources: ["page", "playback", "editors", "chat", "workspace", "bridge", "packages", "package-lock.json"],
    entryFile: join(BUILT_PAGE, "index.html"),
    command: [VITE, "build", "workspace", "--outDir", resolve(BUILT_PAGE), "--emptyOutDir", "--logLevel", "warn"],
  });
