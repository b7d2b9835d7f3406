import { join, resolve } from "node:path";
import { buildOnce } from "./buildOnce.ts";

const BUNDLER = join("scripts", "bundlePrograms.ts");
const FOLDER = resolve("dist", "programs");

/** The programs that a start runs, each a file: read module by module, they take Node three times as long. */
export function buildPrograms(): { studio: string; service: string } {
  const programs = { studio: join(FOLDER, "studio.js"), service: join(FOLDER, "service.js") };
  buildOnce({
    name: "programs",
    sources: ["src", "desktop", "service", "bridge", "packages", BUNDLER, "package-lock.json"],
    entryFile: programs.studio,
    command: [BUNDLER, FOLDER],
  });
  return programs;
}
