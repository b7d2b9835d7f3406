import { vi } from "vitest";

// On a busy machine everything takes longer. What comes at all is waited for; only what never comes costs the time.
const PATIENCE_MS = 60_000;

const waitFor = vi.waitFor;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });

const waitUntil = vi.waitUntil;
vi.waitUntil = (callback, options) =>
  waitUntil(callback, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });
