/*
 * Checks the capture of unhandled errors and the welcome tour's decision without a browser: an
 * EventTarget stands for the page, and a stubbed global for the desktop bridge.
 */
import { afterEach, expect, it, vi } from "vitest";
import { decideWelcomeTour } from "../tour/welcomeTourDecision.ts";
import { installRendererErrorCapture } from "./installRendererErrorCapture.ts";

// Takes the stubbed bridge away again, so that no later test finds it.
afterEach(() => vi.unstubAllGlobals());

it("reports what nobody has handled, without its text", () => {
  const emit = vi.fn();
  vi.stubGlobal("corvaneDesktop", { diagnostics: { emit } });
  const page = new EventTarget();
  // A bare EventTarget will do, because the capture just adds listeners to what it is given and
  // removes them.
  const stop = installRendererErrorCapture(page as Window);
  page.dispatchEvent(Object.assign(new Event("error"), { error: new RangeError("secret") }));
  page.dispatchEvent(Object.assign(new Event("unhandledrejection"), { reason: "secret" }));
  stop();
  // This comes after stop(), so a listener left behind would add a third event to the two expected
  // below.
  page.dispatchEvent(Object.assign(new Event("error"), { error: new Error("late") }));
  expect(emit.mock.calls.map(([event]) => event)).toMatchObject([
    { event: "runtime.exception", attributes: { name: "RangeError" }, error: { code: "UNHANDLED_EXCEPTION" } },
    { event: "runtime.exception", attributes: { name: "Error" }, error: { code: "UNHANDLED_REJECTION" } },
  ]);
  // "secret" is the message of the first error and the whole reason of the rejection, so both ways
  // are covered.
  expect(JSON.stringify(emit.mock.calls)).not.toContain("secret");
});

it("shows around who has no project, once it is known that there is none", () => {
  // A null user id means that no projects are loaded yet: a count of 0 then gives "wait" and not
  // "open".
  const decide = (projectsLoadedForUserId: string | null, projectCount: number, isSeen: boolean) =>
    decideWelcomeTour({ userId: "me", projectsLoadedForUserId, projectCount, isSeen });
  expect([decide(null, 0, false), decide("me", 0, false), decide("me", 2, false), decide("me", 0, true)]).toEqual([
    "wait",
    "open",
    "skip",
    "skip",
  ]);
});
