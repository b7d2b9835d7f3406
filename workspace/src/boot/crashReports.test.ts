/*
 * Runs the crash reports with a bare EventTarget as window and a fetch that records its calls,
 * then reads back what was to be sent, first for an error and then for page loads.
 */
import { pageBuildSettings } from "@corvane/page/desktop";
import { expect, it, vi } from "vitest";
import { startCrashReports } from "./crashReports.ts";

it("tells of an error and the warnings before it, without anything of the user's", () => {
  const page = new EventTarget();
  const send = vi.fn(async () => new Response());
  vi.stubGlobal("window", page);
  vi.stubGlobal("fetch", send);
  vi.spyOn(console, "warn").mockReturnValue();
  startCrashReports();
  startCrashReports({ ...pageBuildSettings, crashReportDsn: "https://key@crash.example/42" });
  // An object without a prototype makes String() throw, so it shows that the wrapped console can
  // put any such argument into words.
  console.warn("Slow:", "/home/jo/songs/love.wav", Object.create(null));
  page.dispatchEvent(Object.assign(new Event("error"), { error: new TypeError("No track at /home/jo/songs") }));
  const [[address, { headers, body }]] = send.mock.calls as unknown as [[string, RequestInit & { body: string }]];
  expect([address, new Headers(headers).get("authorization")]).toEqual(["https://crash.example/42", "Bearer key"]);
  expect(JSON.parse(body).event).toMatchObject({
    exception: { values: [{ type: "TypeError" }] },
    breadcrumbs: [{ level: "warning", message: expect.stringContaining("Slow:") }],
  });
  expect(body).not.toContain("/home/jo");

  // Of five page loads, one is told.
  const chance = vi.spyOn(Math, "random").mockReturnValue(0.2);
  // The rate is 0.2: a draw of 0.2 sends nothing and 0.19 sends a trace, so the draw has to be
  // strictly below the rate.
  page.dispatchEvent(new Event("load"));
  chance.mockReturnValue(0.19);
  page.dispatchEvent(new Event("load"));
  const [, ...traces] = send.mock.calls as unknown as [string, { body: string }][];
  expect(traces.map(([, trace]) => JSON.parse(trace.body).trace)).toMatchObject([{ name: "page load" }]);
  vi.unstubAllGlobals();
});
