import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, it } from "vitest";

const module = JSON.stringify(join(import.meta.dirname, "endWithNpm.ts"));

/** What npm starts: it ends in its own time, and says so. */
const studio = `import { endWithNpm } from ${module};
  endWithNpm();
  process.on("SIGTERM", () => { console.log("ended in order"); process.exit(0); });
  console.log("running");
  setInterval(() => {}, 1000);`;

/** What stands for npm. */
const starter = `require("node:child_process").spawn(process.execPath, ["--input-type=module", "--eval", ${JSON.stringify(studio)}],
  { stdio: "inherit", env: { ...process.env, npm_lifecycle_event: "start" } }); setInterval(() => {}, 1000);`;

it.skipIf(process.platform === "win32")("ends the studio when the npm that started it was killed", async () => {
  const npm = spawn(process.execPath, ["--eval", starter], { stdio: ["ignore", "pipe", "inherit"] });
  let output = "";
  npm.stdout.on("data", (data) => (output += data));
  await once(npm.stdout, "data");
  npm.kill("SIGKILL");
  // The pipe is closed once the studio has gone too.
  await once(npm.stdout, "close");
  expect(output).toBe("running\nended in order\n");
});
