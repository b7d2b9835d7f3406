import { writeFileSync } from "node:fs";
import type { Reporter, TestModule } from "vitest/node";

export const OUTCOME_PATH = "CORVANE_TEST_OUTCOME";

export interface TestOutcome {
  readonly passed: number;
  readonly failed: number;
  readonly failedFiles: readonly string[];
  /** In the failed files. */
  readonly passedBeside: number;
  /** Errors that belong to no test. */
  readonly strayErrors: number;
}

const countTests = (files: readonly TestModule[], state: "passed" | "failed"): number =>
  files.reduce((count, { children }) => count + [...children.allTests(state)].length, 0);

/** Leaves in a file what has become of the tests. */
export default class TestOutcomeReporter implements Reporter {
  onTestRunEnd(files: readonly TestModule[], errors: readonly unknown[]): void {
    const failures = files.filter((file) => file.state() === "failed");
    const outcome: TestOutcome = {
      passed: countTests(files, "passed"),
      // A file that can't even be loaded has no failed test of its own.
      failed: countTests(failures, "failed") || failures.length,
      failedFiles: failures.map(({ relativeModuleId }) => relativeModuleId),
      passedBeside: countTests(failures, "passed"),
      strayErrors: errors.length,
    };
    writeFileSync(process.env[OUTCOME_PATH]!, JSON.stringify(outcome));
  }
}
