import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["**/*.test.{ts,tsx}"],
    setupFiles: ["scripts/patientTests.ts"],
    // Real browsers, stores and audio hosts start side by side: on a busy machine one may take long.
    testTimeout: 400_000,
    hookTimeout: 400_000,
    expect: { poll: { timeout: 60_000 } },
  },
});
