// Runs every package's benchmarks one after the other, so that they don't disturb each other.
import { spawnSync } from "node:child_process";
import { globSync } from "node:fs";

const only = process.argv.slice(2);
const files = globSync(
  "{packages/*,desktop,src/main,page,editors/src/*,chat/src/views/*,workspace/src/roads,service,native/*}/bench/*.bench.ts",
)
  .filter((file) => only.every((word) => file.includes(word)))
  .sort();

const missed = files.filter((file) => {
  console.log(`\n${file}`);
  return spawnSync(process.execPath, ["--expose-gc", file], { stdio: "inherit" }).status !== 0;
});
if (missed.length) console.error(`\nMissed their limits:\n${missed.join("\n")}`);
process.exit(missed.length ? 1 : 0);
