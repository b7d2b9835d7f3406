import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";

/** Stands for Vite. It first takes away what there is, and takes its time. */
const BUILDER = `const { appendFileSync, mkdirSync, rmSync, writeFileSync } = require("node:fs");
  appendFileSync("builds", "x");
  rmSync("dist/renderer", { recursive: true, force: true });
  setTimeout(() => {
    mkdirSync("dist/renderer", { recursive: true });
    writeFileSync("dist/renderer/index.html", "");
  }, 500);`;

it("builds once for all that start together, although one that was killed had begun before", async () => {
  const folder = mkdtempSync(join(tmpdir(), "build-page-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  mkdirSync(join(folder, "workspace"));
  mkdirSync(join(folder, "node_modules", "vite", "bin"), { recursive: true });
  writeFileSync(join(folder, "node_modules", "vite", "bin", "vite.js"), BUILDER);
  const killed = spawn(process.execPath, ["--eval", ""]);
  await once(killed, "exit");
  mkdirSync(join(folder, "dist", ".building"), { recursive: true });
  writeFileSync(join(folder, "dist", ".building", String(killed.pid)), "");

  const program = `import { buildPage } from ${JSON.stringify(join(import.meta.dirname, "buildPage.ts"))}; buildPage();`;
  const starts = [1, 2, 3].map(() =>
    spawn(process.execPath, ["--input-type=module", "--eval", program], { cwd: folder, stdio: "ignore" }),
  );
  expect(await Promise.all(starts.map((start) => once(start, "exit")))).toEqual(Array(3).fill([0, null]));
  expect(readFileSync(join(folder, "builds"), "utf8")).toBe("x");
  expect(readdirSync(join(folder, "dist"))).toEqual(["renderer"]);
});
