import { spawnSync } from "node:child_process";

const check = spawnSync(process.execPath, ["scripts/check.ts"], { stdio: "inherit" });
console.log(
  "Corvane Studio has no window yet: its packages are installed and checked, and `npm test` runs their tests.",
);
process.exit(check.status ?? 1);
