import type { DesktopBridge } from "@corvane/bridge";

let isOpen = true;

/**
 * Whoever takes the port of a service that has ended would be sent the user's token with the next request. So nothing
 * leaves the page until the next service listens.
 */
export const followService = (bridge: Pick<DesktopBridge, "onServiceStanding">): (() => void) =>
  bridge.onServiceStanding((isRunning) => {
    isOpen = isRunning;
  });

export const isServiceThere = (): boolean => isOpen;

/** For whatever carries a token. Fails as when nobody listens there. */
export const fetchFromService: typeof globalThis.fetch = async (...request) => {
  if (!isOpen) throw new TypeError("Failed to fetch: the service is being started again.");
  return fetch(...request);
};
