import { vi } from "vitest";

const realSetTimeout = setTimeout;

/**
 * Time passes only as the test says. Node's own fetch looks once more, in no time, whether a connection that it has kept
 * still stands; so what is due at once comes at once. Undone by `useRealTimeouts`.
 */
export function useFakeTimeouts(...others: "Date"[]): void {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", ...others] });
  const fakeSetTimeout = setTimeout;
  vi.stubGlobal("setTimeout", (...[work, duration, ...given]: Parameters<typeof setTimeout>) =>
    (duration ? fakeSetTimeout : realSetTimeout)(work, duration, ...given),
  );
}

export function useRealTimeouts(): void {
  vi.unstubAllGlobals();
  vi.useRealTimers();
}
