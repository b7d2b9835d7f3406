import { configDefaults, defineConfig } from "vitest/config";

/**
 * They replace what the other files of their process use, or need it unused: modules, the console, the one client of the
 * service, the database that is watched for damage.
 */
const ALONE = [
  "packages/agent/src/audioEngine/engine/effectLayout.test.ts",
  "src/main/assetTransfers/startAssetWorkers.test.ts",
  "src/main/audioSidecar/verifiedProjectAsset.test.ts",
  "src/main/diagnostics/consoleCapture.test.ts",
  "src/main/export/trustedExportTransaction.test.ts",
  "src/main/projectBundles/copyEntry.test.ts",
  "src/main/shell/openProfile.test.ts",
];

export default defineConfig({
  test: {
    setupFiles: ["scripts/patientTests.ts", "scripts/repeatableTests.ts"],
    // Real browsers, stores and audio hosts start side by side: on a busy machine one may take long.
    testTimeout: 400_000,
    hookTimeout: 400_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: "page",
          include: ["{page,playback,editors,chat,workspace,scripts}/**/*.test.{ts,tsx}", ...ALONE],
        },
      },
      {
        // A process for each file, which loads everything anew, would take five times as long.
        extends: true,
        test: {
          name: "shared",
          isolate: false,
          include: ["{packages,native,src,service,bridge,desktop}/**/*.test.ts"],
          exclude: [...configDefaults.exclude, ...ALONE],
        },
      },
    ],
  },
});
