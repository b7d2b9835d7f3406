import { writeSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { createEntryCopier } from "./copyEntry.ts";
import { writeSounds } from "./testing/bundles.ts";

vi.mock("node:fs", async (load) => ({ ...(await load<typeof import("node:fs")>()), writeSync: vi.fn() }));

it("doesn't go on for ever where nothing more can be written", () => {
  const [{ absolutePath, byteLength }] = writeSounds(temporaryDirectory(), { a: Buffer.from("a") });
  vi.mocked(writeSync)
    .mockReturnValueOnce(0)
    .mockImplementation(() => {
      throw new Error("It was asked again");
    });
  const copy = createEntryCopier(0);
  const entry = { name: Buffer.from("a"), offset: 0, absolutePath, byteLength };
  expect(() => copy(entry)).toThrow("Short export write");
});
