/*
 * Runs an exporter in a process of its own, kills it at a random moment, three times over in the
 * same folders, and then reads what it wrote. A file whose name doesn't start with a dot must be
 * complete.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { expect, it, onTestFinished, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";

const KILLS = 3;
const exporter = fileURLToPath(new URL("testing/exportUntilKilled.ts", import.meta.url));

it("leaves only whole files where the user looks, whenever it is killed", async () => {
  const userData = temporaryDirectory();
  const folder = temporaryDirectory();
  const env = { ...process.env, RAVO_AUDIO_HOST_OUTPUT_MUTED: "1" };
  for (let kill = 1; kill <= KILLS; kill += 1) {
    const child = spawn(process.execPath, [exporter, userData, folder], { env, stdio: ["ignore", "pipe", "inherit"] });
    onTestFinished(() => void child.kill("SIGKILL"));
    const closed = once(child, "close");
    let said = "";
    child.stdout.on("data", (data) => (said += data));
    await vi.waitFor(() => expect(said).toContain("success"), { timeout: 100_000 });
    // Up to a second after a first success, so that the kill can fall anywhere in a later export.
    await wait(Math.random() * 1000);
    child.kill("SIGKILL");
    await closed;
  }
  const visible = readdirSync(folder).filter((name) => !name.startsWith("."));
  expect(visible.length).toBeGreaterThanOrEqual(2 * KILLS);
  const whole = readFileSync(join(folder, "Lead.wav"));
  for (const name of visible) {
    const file = readFileSync(join(folder, name));
    // The size at byte 4 of a WAV file leaves out the first eight bytes, so adding 8 must give the
    // file's length. Comparing with Lead.wav also catches a short file whose header agrees with
    // itself.
    expect([name, file.readUInt32LE(4) + 8, file.length]).toEqual([name, file.length, whole.length]);
  }
});
