import { expect, it } from "vitest";
import { LOG_TEMPLATE_ATTRIBUTE } from "./crashReport.ts";
import { createBreadcrumbLimiter, createCrashReportLogLimiter, logTemplateKey } from "./crashReportLimits.ts";

it("admits 10 logs of a template and 60 in all, then starts afresh", () => {
  let time = 5;
  const admits = createCrashReportLogLimiter({ perTemplate: 10, total: 60, windowMs: 60_000 }, () => time);
  const admitted = (letter: string, count: number) =>
    Array.from({ length: count }, (_, index) => admits({ message: `${letter} failed ${index}` })).filter(Boolean)
      .length;

  expect(["a", "b", "c", "d", "e"].map((letter) => admitted(letter, 11))).toEqual([10, 10, 10, 10, 10]);
  expect([admitted("f", 9), admitted("g", 2), admitted("h", 1)]).toEqual([9, 1, 0]);
  time += 59_999;
  expect(admitted("h", 1)).toBe(0);
  time += 1;
  expect(admitted("a", 11)).toBe(10);
});

it("gives messages that differ only in numbers and ids one key", () => {
  const key = (message: string) => logTemplateKey({ message });
  expect(key("Clip 0b7c0b9e-3f5c-4f0e-9a52-0d9a5a0f6a11 of run_7 took 12 ms")).toBe("Clip # of # took # ms");
  expect(key("x".repeat(100))).toHaveLength(80);
  expect(logTemplateKey({ message: "a", attributes: { [LOG_TEMPLATE_ATTRIBUTE]: "b {}" } })).toBe("b {}");
});

it("lets 20 breadcrumbs pass in a minute", () => {
  let time = 0;
  const limit = createBreadcrumbLimiter(20, () => time);
  const pass = () => Array.from({ length: 30 }, () => limit({ message: "x" })).filter((crumb) => crumb !== null).length;
  expect([pass(), pass()]).toEqual([20, 0]);
  time = 60_000;
  expect(pass()).toBe(20);
});
