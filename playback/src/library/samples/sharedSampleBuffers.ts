import type { SampleShape } from "./fetchInstalledSampleShape.ts";
import { withSampleLoadActivity } from "./sampleLoadActivity.ts";

export interface SharedSampleLease {
  readonly buffer: Promise<SampleShape>;
  /** Once nobody holds it any more, the sound goes. */
  release(): void;
}

interface SharedBuffer {
  readonly buffer: Promise<SampleShape>;
  holders: number;
}

const buffers = new Map<string, SharedBuffer>();

/** Tracks that play the same instrument read each of its files once. A failed load is tried again by the next. */
export function acquireSharedSampleBuffer(
  instrumentId: string,
  url: string,
  load: () => Promise<SampleShape>,
): SharedSampleLease {
  const key = `${instrumentId}\0${url}`;
  const shared = buffers.get(key) ?? { buffer: withSampleLoadActivity(load), holders: 0 };
  const forget = () => {
    if (buffers.get(key) === shared) buffers.delete(key);
  };
  if (shared.holders === 0) {
    buffers.set(key, shared);
    shared.buffer.catch(forget);
  }
  shared.holders += 1;
  let isHeld = true;
  return {
    buffer: shared.buffer,
    release() {
      if (!isHeld) return;
      isHeld = false;
      shared.holders -= 1;
      if (shared.holders === 0) forget();
    },
  };
}
