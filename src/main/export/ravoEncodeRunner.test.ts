/*
 * Runs the encoder runner against small shell scripts that stand in for the encoder, and checks
 * how each way of ending is told. Every script is written to a temporary folder of its own test.
 * The timeout's arithmetic and the choice of the encoder's path are tested without starting a
 * program.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { assertRavoEncodeBinaryUsable, resolveRavoEncodePath } from "./ravoEncodePath.ts";
import { ravoEncodeTimeoutMs, runRavoEncode } from "./ravoEncodeRunner.ts";

it("gives large sounds more time", () => {
  // One byte and a full million are both one started million: 30,000 + 250. The next byte starts a
  // second one.
  expect([0, 1, 1_000_000, 1_000_001].map(ravoEncodeTimeoutMs)).toEqual([30_000, 30_250, 30_250, 30_500]);
});

// The first script fails but has said why, and its JSON line wins over the exit code. The third
// writes 70,000 bytes, more than the 65,536 that the runner takes, and so is stopped before its
// sleep ends.
it.skipIf(process.platform === "win32").each([
  [`echo working; echo '{"ok":false,"code":"full","message":"no room"}'; exit 1`, "ravo-encode failed (full): no room"],
  ["exit 1", "ravo-encode could not run"],
  ["head -c 70000 /dev/zero; sleep 9", "ravo-encode could not run"],
  ["echo done", "ravo-encode returned no result"],
])("tells how an encoder failed that does %j", async (script, message) => {
  const folder = temporaryDirectory();
  const binaryPath = join(folder, "ravo-encode");
  writeFileSync(binaryPath, `#!/bin/sh\n${script}\n`, { mode: 0o600 });
  expect(() => assertRavoEncodeBinaryUsable(binaryPath)).toThrow("ravo-encode is not executable");
  expect(() => assertRavoEncodeBinaryUsable(join(folder, "none"))).toThrow("ravo-encode binary not found");

  // This runs an executable copy that encodeWith writes, not the file without execute permission
  // from above.
  await expect(encodeWith(script, folder)).rejects.toMatchObject({ code: "render_failed", message });
});

it.skipIf(process.platform === "win32")("lets the encoder end its work when the computer has slept", async () => {
  const folder = temporaryDirectory();
  // Only the timeout's functions are faked, since a real program has to run meanwhile.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const encoded = encodeWith(`until [ -e "$0.awake" ]; do sleep 0.05; done; echo done`, folder);
    // The timer exists only once the input's size has been read and the program started.
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    // What is due after a sleep is called at once.
    vi.advanceTimersToNextTimer();
    // $0 is the script's own path, so this file ends its loop. A program killed by the timer would
    // have given "could not run" instead.
    writeFileSync(join(folder, "usable.awake"), "");
    await expect(encoded).rejects.toThrow("ravo-encode returned no result");
  } finally {
    vi.useRealTimers();
  }
});

function encodeWith(script: string, folder: string) {
  const binaryPath = join(folder, "usable");
  writeFileSync(binaryPath, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  const encoding = { format: "wav", bitDepth: 16, sampleRate: 48_000 } as const;
  const outputPath = join(folder, "out");
  // The script serves as input too: the runner reads only its size.
  return runRavoEncode({ binaryPath, inputPath: binaryPath, outputPath, encoding, channels: 1 });
}

it("starts no encoder from outside a packaged build", () => {
  const place = { appPath: "/app", resourcesPath: "/app/resources", platform: "linux" } as const;
  const env = { RAVO_ENCODE_PATH: "/tmp/ravo-encode" };
  expect(resolveRavoEncodePath({ ...place, isPackaged: false, env })).toBe("/tmp/ravo-encode");
  expect(resolveRavoEncodePath({ ...place, isPackaged: true, env })).toBe("/app/resources/ravo-encode/ravo-encode");
});
