import { readdirSync } from "node:fs";
import { expect, test, vi } from "vitest";
import type { OutputDevice } from "../device/outputDevice.ts";
import type { EngineLink } from "../live/engineLink.ts";
import { makeFolders } from "../testing/program.ts";
import { InputCapture } from "./inputCapture.ts";

test.each([
  { card: "is there", close: () => {} },
  {
    card: "has gone",
    // Closing may fail during the cleanup. The error must only be logged, or it would replace the
    // engine's and the file would stay.
    close: () => {
      throw new Error("The card has gone.");
    },
  },
])("a take that can't begin leaves no file behind, and no input open, when the card $card", async ({ close }) => {
  const input = { channels: 1, startFrame: 0, latencySeconds: 0, close: vi.fn(close) };
  const device = {
    beginRecording: async () => {},
    endRecording: vi.fn(),
    openInput: async () => ({ input, sampleRate: 48_000, delaySeconds: 0, isHeard: () => true }),
  } as unknown as OutputDevice;
  // The engine is asked last, when the input is open and the recorder has made its file.
  const engine = { ask: () => Promise.reject(new Error("The engine has ended.")) } as unknown as EngineLink;
  const { outputs } = makeFolders();
  const capture = new InputCapture(device, engine, outputs);
  await expect(capture.start({ recordingOffsetMs: 0 })).rejects.toThrow("The engine has ended.");
  expect([readdirSync(outputs), input.close.mock.calls.length]).toEqual([[], 1]);
  expect(device.endRecording).toHaveBeenCalledOnce();
});
