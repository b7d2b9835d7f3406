/** Only what the browser itself knows: a network without a way to the hosted service still counts as one. */
export const isOffline = (): boolean => globalThis.navigator?.onLine === false;

export function onBackOnline(listener: () => void): () => void {
  globalThis.addEventListener?.("online", listener);
  return () => globalThis.removeEventListener?.("online", listener);
}
