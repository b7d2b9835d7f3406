import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["**/*.test.{ts,tsx}"],
    setupFiles: ["scripts/patientTests.ts"],
    // Real browsers, stores and audio hosts start side by side: on a busy machine one may take long.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
  },
});
