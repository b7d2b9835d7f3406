// Everything that has to hold before a change lands: checks, then all tests.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const shell = process.platform === "win32";
const check = spawnSync(process.execPath, ["scripts/check.ts"], { stdio: "inherit" });

const folder = mkdtempSync(join(tmpdir(), "corvane-tests-"));
const report = join(folder, "report.json");
const tests = spawnSync("vitest", ["run", "--reporter=default", "--reporter=json", `--outputFile.json=${report}`], {
  stdio: "inherit",
  shell,
});

let passed = 0;
let failed = 0;
try {
  const counts: { numPassedTests: number; numFailedTests: number; numFailedTestSuites: number } = JSON.parse(
    readFileSync(report, "utf8"),
  );
  passed = counts.numPassedTests;
  // A file that can't even be loaded has no failed test of its own.
  failed = counts.numFailedTests || counts.numFailedTestSuites;
} catch {
  console.error("The tests ended without a report.");
}
rmSync(folder, { recursive: true, force: true });

if (check.status !== 0) failed += 1;
if (tests.status !== 0 && failed === 0) failed = 1;
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed === 0 ? 0 : 1);
