/*
 * Checks the guards between the studio's page and the outside: which pages are trusted, which
 * permissions they get, and which links leave for the user's browser. Pages, windows and openers
 * are mocks, and the console is spied on, since a refusal also shows in the log.
 */
import type { DesktopPage, DesktopWindow, PermissionQuestion } from "@corvane/desktop";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { keepRendererOnAppOrigin, openAllowedExternalUrl } from "./outsideLinks.ts";
import { installPermissionGuards } from "./permissionGuards.ts";
import { assertTrustedRendererSender, isTrustedRendererWebContents } from "./trustedSender.ts";

const pageAt = (address: string, isDestroyed = false) =>
  ({ id: 1, address: () => address, isDestroyed: () => isDestroyed, send: vi.fn() }) as unknown as DesktopPage;

const info = vi.spyOn(console, "info");
const warn = vi.spyOn(console, "warn");
// Keeps the expected log lines out of the test output.
beforeEach(() => {
  info.mockReturnValue();
  warn.mockReturnValue();
});
// The tests read all recorded log calls, so those of an earlier test must be gone.
afterEach(() => vi.clearAllMocks());

it("trusts a living page of the studio, and nobody else", () => {
  expect(isTrustedRendererWebContents(pageAt("corvaneapp://app/projects"))).toBe(true);
  expect(isTrustedRendererWebContents(pageAt("ravoapp://app"))).toBe(true);
  expect(isTrustedRendererWebContents(null)).toBe(false);
  expect(isTrustedRendererWebContents(pageAt("corvaneapp://app/", true))).toBe(false);
  // Near misses: a host that merely begins with "app", an added port, another scheme, a trusted
  // address inside a path, and no address at all.
  for (const address of [
    "corvaneapp://application/",
    "corvaneapp://app:80/",
    "https://app/",
    "https://x/corvaneapp://app",
    "",
  ]) {
    expect(isTrustedRendererWebContents(pageAt(address)), address).toBe(false);
  }
  expect(() => assertTrustedRendererSender({ sender: pageAt("data:text/html,") })).toThrow(
    "Untrusted IPC sender for audio sidecar",
  );
});

describe("permissions", () => {
  const studio = pageAt("corvaneapp://app/");
  const strayed = pageAt("https://example.org/");
  // Installs the guards on mocks, takes the decider they registered from the mock's first call,
  // and puts the question to it. `window` is the page that the studio's window shows.
  const ask = (
    window: DesktopPage,
    kind: "onPermissionCheck" | "onPermissionRequest",
    question: PermissionQuestion,
  ) => {
    const deciders = { onPermissionCheck: vi.fn(), onPermissionRequest: vi.fn() };
    installPermissionGuards(deciders, () => ({ page: window }) as DesktopWindow);
    return deciders[kind].mock.calls[0][0](question);
  };

  // The columns are the permission, the asking page (null when there is none), the origin it
  // names, the answer and the tags expected in the log.
  it.each([
    ["midi", studio, "corvaneapp://app", true, []],
    ["midiSysex", strayed, "corvaneapp://app", false, ["midi-check", "check"]],
    ["clipboard-sanitized-write", null, "ravoapp://app", true, []],
    ["clipboard-sanitized-write", null, "https://example.org", false, ["check"]],
    ["camera", studio, "corvaneapp://app", false, ["check"]],
    ["geolocation", studio, "corvaneapp://app", false, ["check-default"]],
  ])("%s, checked by %o", (permission, page, from, isGranted, tags) => {
    // A question without a page still needs a window, which then shows the studio.
    expect(ask(page ?? studio, "onPermissionCheck", { permission, page, from })).toBe(isGranted);
    // Takes the tag out of each log line: "[permissions:request] Blocking permission" gives
    // "request".
    expect(info.mock.calls.map(([text]) => /permissions:([\w-]+)/.exec(text)?.[1])).toEqual(tags);
  });

  it("go to an embedded document only when the studio shows it", () => {
    // The same question is asked twice, so only the page in the window makes the difference.
    const question = { permission: "midi", page: strayed, from: "corvaneapp://app/" };
    expect(ask(studio, "onPermissionRequest", question)).toBe(true);
    expect(ask(strayed, "onPermissionRequest", question)).toBe(false);
    // With an empty origin, the log names the page's address instead.
    expect(ask(studio, "onPermissionRequest", { permission: "geolocation", page: studio, from: "" })).toBe(false);
    expect(info).toHaveBeenLastCalledWith(
      "[permissions:request] Blocking permission",
      "geolocation",
      "from",
      "corvaneapp://app/",
    );
  });
});

describe("links that lead out of the studio", () => {
  it("open where the user reads other pages, unless they could start a program", async () => {
    const open = vi.fn(async () => {});
    for (const address of ["https://example.org/a?b=c", "mailto:help@example.org"]) {
      expect(openAllowedExternalUrl(address, open)).toBe(true);
      expect(open).toHaveBeenLastCalledWith(address);
    }
    // The last one has no scheme, so it isn't an address at all.
    for (const address of ["file:///etc/passwd", "javascript:alert(1)", "smb://host/share", "-version"]) {
      expect(openAllowedExternalUrl(address, open), address).toBe(false);
    }
    // The two allowed addresses above account for both calls; the refused ones never got as far as
    // the opener.
    expect(open).toHaveBeenCalledTimes(2);
    open.mockRejectedValueOnce(new Error("no browser"));
    // The answer comes before the browser has opened, so a failure can't change it and is only
    // logged later.
    expect(openAllowedExternalUrl("http://example.org", open)).toBe(true);
    await vi.waitFor(() =>
      expect(warn).toHaveBeenLastCalledWith("[ravo-desktop] Failed to open external URL:", expect.any(Error)),
    );
  });

  // The columns are the target, whether the navigation is stopped, and how many times the address
  // is opened outside. A foreign host under the studio's own scheme is stopped without being
  // opened anywhere.
  it.each([
    ["ravoapp://app/settings", false, 0],
    ["corvaneapp://elsewhere/", true, 0],
    ["https://example.org/", true, 1],
  ])("a navigation to %s", (target, isPrevented, opened) => {
    const [preventDefault, open] = [vi.fn(), vi.fn(async () => {})];
    keepRendererOnAppOrigin({ preventDefault }, target, open);
    expect(preventDefault).toHaveBeenCalledTimes(Number(isPrevented));
    expect(open).toHaveBeenCalledTimes(opened);
  });
});
