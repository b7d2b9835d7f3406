// Runs every package's benchmarks one after the other, so that they don't disturb each other.
import { spawnSync } from "node:child_process";
import { globSync } from "node:fs";

const only = process.argv.slice(2);
const files = globSync("{packages/*,desktop,src/main,page,native/*}/bench/*.bench.ts")
  .filter((file) => only.every((word) => file.includes(word)))
  .sort();

let status = 0;
for (const file of files) {
  console.log(`\n${file}`);
  status ||= spawnSync(process.execPath, ["--expose-gc", file], { stdio: "inherit" }).status ?? 1;
}
process.exit(status);
