// The program. Whoever starts it has seen to it that the page is built.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createDesktop } from "@corvane/desktop";
import { configureDriverMode } from "./shell/driverMode.ts";
import { loadStudio } from "./shell/loadStudio.ts";
import { PRODUCT_NAME } from "./shell/studio.ts";
import { userDataFolder } from "./shell/userDataFolder.ts";

const root = join(import.meta.dirname, "..", "..");
// Only a build for users is no longer made of its sources.
const isPackaged = !import.meta.filename.endsWith(".ts");
const driverMode = configureDriverMode(isPackaged, process.env);
const args = process.argv.slice(2);

const desktop = createDesktop({
  name: PRODUCT_NAME,
  version: JSON.parse(readFileSync(join(root, "package.json"), "utf8")).version,
  isPackaged,
  userData: userDataFolder(),
  resources: root,
  args,
  isHeadless: driverMode.hidden,
});

loadStudio({
  desktop,
  driverMode,
  args,
  buildMode: process.env.NODE_ENV,
  builtFiles: join(root, "dist"),
  crashReportEndpoint: process.env.RAVO_CRASH_REPORT_DSN,
  serviceProgram: process.env.RAVO_LOCAL_SERVICE,
});
