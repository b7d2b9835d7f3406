import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["**/*.test.{ts,tsx}"],
    setupFiles: ["scripts/patientTests.ts"],
    testTimeout: 30_000,
    expect: { poll: { timeout: 15_000 } },
  },
});
