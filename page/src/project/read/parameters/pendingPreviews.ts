// Movements that wait for the next picture: a control may move many times before one is drawn.

interface PendingPreview {
  readonly generation: number;
  readonly updates: unknown;
  readonly apply: () => void;
  readonly frame: number;
}

const pending = new Map<string, PendingPreview>();

export const pendingPreviewOf = (key: string): Pick<PendingPreview, "generation" | "updates"> | undefined =>
  pending.get(key);

/** Runs `apply` with the next picture, or at once where none are drawn. What waited under the key is replaced. */
export function schedulePreview(key: string, generation: number, updates: unknown, apply: () => void): void {
  if (typeof requestAnimationFrame !== "function") {
    apply();
    return;
  }
  const frame = pending.get(key)?.frame ?? requestAnimationFrame(() => flushPreview(key));
  pending.set(key, { generation, updates, apply, frame });
}

/** Doesn't wait for the picture. */
export function flushPreview(key: string): void {
  const waiting = pending.get(key);
  cancelPendingParameterPreview(key);
  waiting?.apply();
}

export function cancelPendingParameterPreview(key: string): void {
  const waiting = pending.get(key);
  if (!waiting) return;
  pending.delete(key);
  cancelAnimationFrame(waiting.frame);
}

export function cancelAllPreviews(): void {
  for (const key of [...pending.keys()]) cancelPendingParameterPreview(key);
}
