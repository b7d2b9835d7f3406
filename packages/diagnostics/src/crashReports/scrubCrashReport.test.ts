import { expect, it } from "vitest";
import { scrubCrashReportEvent, scrubCrashReportLog } from "./scrubCrashReport.ts";

it("takes personal data out of an event and leaves what code wrote", () => {
  const frames = [{ file: "/home/build/a.ts" }];
  const event = {
    message: "No /home/jane/x",
    request: {
      url: "https://x.example/home/a?page=1#code=2",
      headers: { AuthorizatioN: "Bearer x", "X-Request-Id": "7" },
      data: "body",
      cookies: "c",
      query_string: "q",
    },
    user: { id: "u1", email: "jane@example.com", ip_address: "10.0.0.1", username: "jane" },
    breadcrumbs: [{ message: "at /tmp/x", data: { url: "?token=1" } }],
    extra: { deep: [{ path: "/etc/x" }] },
    exception: { values: [{ value: "ENOENT /home/jane/x", frames }] },
    tags: { path: "/etc/x" },
  };
  expect(scrubCrashReportEvent(event)).toBe(event);
  expect(event).toEqual({
    message: "No <path>",
    request: { url: "https://x.example<path>", headers: { "X-Request-Id": "7" } },
    user: { id: "u1" },
    breadcrumbs: [{ message: "at <path>", data: { url: "?token=<redacted>" } }],
    extra: { deep: [{ path: "<path>" }] },
    exception: { values: [{ value: "ENOENT <path>", frames }] },
    tags: { path: "/etc/x" },
  });
});

it("turns a log's message into text", () => {
  expect(scrubCrashReportLog({ message: new Error("at /tmp/x"), attributes: { a: "/tmp/y" } })).toEqual({
    message: "Error: at <path>",
    attributes: { a: "<path>" },
  });
});
