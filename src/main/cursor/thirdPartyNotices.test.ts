/*
 * Leads one temporary resources folder through the possible answers: sender refused, file missing,
 * file opened and opening failed. The steps depend on their order, since the missing file is
 * written halfway through.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { registerThirdPartyNoticesIpc } from "./thirdPartyNotices.ts";

it("opens the notices of the installed studio, or says why not", async () => {
  const resources = mkdtempSync(join(tmpdir(), "notices-test-"));
  const openFile = vi.fn(async () => "");
  let open = async (_sender: object | null = {}): Promise<unknown> => undefined;
  const handle = (_: string, handler: (request: object) => Promise<unknown>) => {
    // A default replaces undefined only, so open() sends an object as sender, while open(null)
    // really passes null and is refused below.
    open = async (sender = {}) => handler({ sender });
  };
  // As a packaged app, it looks in the temporary folder and not in the source tree.
  registerThirdPartyNoticesIpc({
    desktop: { app: { isPackaged: true, path: () => resources }, system: { openFile }, requests: { handle } } as never,
    assertTrustedSender({ sender }) {
      if (!sender) throw new Error("Untrusted");
    },
  });

  expect(await open(null)).toEqual({ success: false, error: "untrusted_sender" });
  expect(await open()).toEqual({ success: false, error: "notices_missing" });
  mkdirSync(join(resources, "licenses"));
  writeFileSync(join(resources, "licenses", "THIRD_PARTY_NOTICES.txt"), "Thanks");
  expect(await open()).toEqual({ success: true });
  expect(openFile).toHaveBeenCalledWith(join(resources, "licenses", "THIRD_PARTY_NOTICES.txt"));
  // Text from openFile is a reason for failure and reaches the page unchanged.
  openFile.mockResolvedValueOnce("no program for it");
  expect(await open()).toEqual({ success: false, error: "no program for it" });
  rmSync(resources, { recursive: true });
});
