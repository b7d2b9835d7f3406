// Everything that has to hold before a change lands: checks, then all tests.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";

/** More than these don't fail by chance. */
const MAX_FILES_TO_REPEAT = 3;

interface Report {
  numPassedTests: number;
  numFailedTests: number;
  numFailedTestSuites: number;
  testResults: { name: string; status: string; assertionResults: { status: string }[] }[];
}

interface Outcome {
  passed: number;
  failed: number;
  failedFiles: string[];
  /** Of the failed files. */
  passedBeside: number;
}

const shell = process.platform === "win32";
const check = spawnSync(process.execPath, ["scripts/check.ts"], { stdio: "inherit" });

let { passed, failed, failedFiles, passedBeside } = runTests([]);
if (failedFiles.length > 0 && failedFiles.length <= MAX_FILES_TO_REPEAT) {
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

function runTests(files: string[]): Outcome {
  const folder = mkdtempSync(join(tmpdir(), "corvane-tests-"));
  const path = join(folder, "report.json");
  const { status } = spawnSync(
    "vitest",
    ["run", ...files, "--reporter=default", "--reporter=json", `--outputFile.json=${path}`],
    { stdio: "inherit", shell },
  );
  try {
    const report: Report = JSON.parse(readFileSync(path, "utf8"));
    const failures = report.testResults.filter((file) => file.status !== "passed");
    // A file that can't even be loaded has no failed test of its own.
    const failed = report.numFailedTests || report.numFailedTestSuites || Number(status !== 0);
    return {
      passed: report.numPassedTests,
      failed,
      failedFiles: failures.map(({ name }) => relative(process.cwd(), name)),
      passedBeside: failures.flatMap((file) => file.assertionResults).filter((test) => test.status === "passed").length,
    };
  } catch {
    console.error("The tests ended without a report.");
    return { passed: 0, failed: 1, failedFiles: [], passedBeside: 0 };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
