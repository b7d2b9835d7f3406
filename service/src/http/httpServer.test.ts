/*
 * Runs a real server whose one route throws an error with the code from its address, and checks
 * the text that a client gets for it.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished, vi } from "vitest";
import { createHttpServer } from "./httpServer.ts";
import { route } from "./router.ts";

it("says that the disk is full or its folder locked, and nothing of other faults", async () => {
  // Errors that aren't refusals are logged by the server, which would clutter the test's output.
  vi.spyOn(console, "error").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
  const fail = route("POST /fail/:code", ({ params }) => {
    throw Object.assign(new Error("the system's own words"), { code: params.code });
  });
  // Port 0 lets the system choose a free one. The name stands without a port, as the caller check
  // strips it.
  const server = createHttpServer([fail], new Set(["127.0.0.1"])).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const told = async (code: string) => {
    const answer = await fetch(`http://127.0.0.1:${port}/fail/${code}`, { method: "POST" });
    return ((await answer.json()) as { error: string }).error;
  };
  const full = "The disk is full, so this couldn't be saved. Make room on it, then try again.";
  expect([await told("SQLITE_FULL"), await told("ENOSPC")]).toEqual([full, full]);
  expect(await told("EACCES")).toContain("folder can't be written to");
  // The whole text is compared, so the error's own message can't slip through.
  expect(await told("EIO")).toBe("Something went wrong in the service.");
});
