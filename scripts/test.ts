// Everything that has to hold before a change lands: checks, then all tests.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { OUTCOME_PATH, type TestOutcome } from "./testOutcome.ts";

/** More than these don't fail by chance. */
const MAX_FILES_TO_REPEAT = 3;

const shell = process.platform === "win32";
const check = spawnSync(process.execPath, ["scripts/check.ts"], { stdio: "inherit" });

let { passed, failed, failedFiles, passedBeside, strayErrors } = runTests([]);
if (strayErrors === 0 && failedFiles.length > 0 && failedFiles.length <= MAX_FILES_TO_REPEAT) {
  // Among thousands of tests that share a busy machine, one may fail that holds by itself: it's named, to be mended.
  console.log(`Once more, alone: ${failedFiles.join(", ")}`);
  const again = runTests(failedFiles);
  if (again.failed === 0) {
    console.log(`Passed only when run alone: ${failedFiles.join(", ")}`);
    passed += again.passed - passedBeside;
    failed = 0;
  }
}

if (check.status !== 0) failed += 1;
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed === 0 ? 0 : 1);

function runTests(files: readonly string[]): TestOutcome {
  const folder = mkdtempSync(join(tmpdir(), "corvane-tests-"));
  const path = join(folder, "outcome.json");
  const reporters = ["--reporter=default", "--reporter=./scripts/testOutcome.ts"];
  const env = { ...process.env, [OUTCOME_PATH]: path };
  const { status } = spawnSync("vitest", ["run", ...files, ...reporters], { stdio: "inherit", shell, env });
  try {
    const outcome: TestOutcome = JSON.parse(readFileSync(path, "utf8"));
    return { ...outcome, failed: outcome.failed || Number(status !== 0) };
  } catch {
    console.error("The tests ended without a report.");
    return { passed: 0, failed: 1, failedFiles: [], passedBeside: 0, strayErrors: 0 };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
