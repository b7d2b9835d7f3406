import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopPage } from "@corvane/desktop";
import { expect, it, vi } from "vitest";
import { openThirdPartyNotices } from "./thirdPartyNotices.ts";

it("opens the notices of the installed studio, or says why not", async () => {
  const resources = mkdtempSync(join(tmpdir(), "notices-test-"));
  const openFile = vi.fn(async () => "");
  const desktop = { app: { isPackaged: true, path: () => resources }, system: { openFile } } as never;
  const open = (sender: DesktopPage | null = {} as DesktopPage) =>
    openThirdPartyNotices({ sender }, { desktop, isTrustedSender: (page) => page !== null });

  expect(await open(null)).toEqual({ success: false, error: "untrusted_sender" });
  expect(await open()).toEqual({ success: false, error: "notices_missing" });
  mkdirSync(join(resources, "licenses"));
  writeFileSync(join(resources, "licenses", "THIRD_PARTY_NOTICES.txt"), "Thanks");
  expect(await open()).toEqual({ success: true });
  expect(openFile).toHaveBeenCalledWith(join(resources, "licenses", "THIRD_PARTY_NOTICES.txt"));
  openFile.mockResolvedValueOnce("no program for it");
  expect(await open()).toEqual({ success: false, error: "no program for it" });
  rmSync(resources, { recursive: true });
});
