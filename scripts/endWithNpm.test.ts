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
  { stdio: "inherit", env: { ...process.env, npm_lifecycle_event: "start" } }).on("exit", () => process.exit());`;

/** At the first start, a shell and another Node stand between the two. */
const firstStarter = `require("node:child_process").spawn("/bin/sh", ["-c", '"$0" --eval "$1" "$2"; true', process.execPath,
  ${JSON.stringify(starter)}, "prepare" + ".mjs"], { stdio: "inherit" }); setInterval(() => {}, 1000);`;

const starters = { "": starter, ...(process.platform === "linux" && { " for the first time": firstStarter }) };

it.skipIf(process.platform === "win32").each(Object.entries(starters))(
  "ends the studio when the npm that started it%s was killed",
  async (_, script) => {
    const npm = spawn(process.execPath, ["--eval", script], { stdio: ["ignore", "pipe", "inherit"] });
    let output = "";
    npm.stdout.on("data", (data) => (output += data));
    await once(npm.stdout, "data");
    npm.kill("SIGKILL");
    // The pipe is closed once the studio has gone too.
    await once(npm.stdout, "close");
    expect(output).toBe("running\nended in order\n");
  },
);
