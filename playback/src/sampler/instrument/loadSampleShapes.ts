import { pageLogger } from "@corvane/page/log";
import { sleep } from "@corvane/page/time";
import { acquireSharedSampleBuffer, fetchInstalledSampleShape } from "../../library/index.ts";
import type { SampleShape } from "./sampleShape.ts";

const ATTEMPTS = 3;
/** Before the second attempt and before the third, each moved by chance so that tracks don't all begin again at once. */
const RETRY_DELAYS_MS = [250, 750];
const RETRY_JITTER_MS = 120;
/** For as long nothing at all may have been read, for whichever track. */
const STALL_MS = 15_000;
/** Instruments have hundreds of files. All at once, they would fill the memory. */
const READERS = 8;

export class InstrumentBufferLoadError extends Error {
  override readonly name = "InstrumentBufferLoadError";
  readonly attemptCount = ATTEMPTS;

  constructor(instrumentId: string, cause: unknown) {
    super(`Failed to load instrument buffers for ${instrumentId} after ${ATTEMPTS} attempts`, { cause });
  }
}

/** Reads an instrument's files, so that one that is damaged is found before it is played. The answer is by address. */
export async function loadSampleShapes(
  instrumentId: string,
  urls: readonly string[],
): Promise<ReadonlyMap<string, SampleShape>> {
  for (let attempt = 1; ; attempt++) {
    try {
      const read = await unlessStalled(
        Promise.all(urls.map(async (url) => [url, await readShape(instrumentId, url)] as const)),
        `Timeout loading ${instrumentId}`,
      );
      if (attempt > 1) {
        pageLogger.warn(`[MultisampledInstrument] ${instrumentId} load recovered on attempt ${attempt}/${ATTEMPTS}`);
      }
      return new Map(read);
    } catch (error) {
      if (attempt === ATTEMPTS) throw new InstrumentBufferLoadError(instrumentId, error);
      await sleep(RETRY_DELAYS_MS[attempt - 1] + Math.round((2 * Math.random() - 1) * RETRY_JITTER_MS));
    }
  }
}

/** What has been read stays known. The waveforms are the host's to hold. */
const shapes = new Map<string, SampleShape>();
let lastReadAt = 0;

/** Goes on when an attempt is given up, so that the next finds what this one has begun. */
async function readShape(instrumentId: string, url: string): Promise<SampleShape> {
  const known = shapes.get(url);
  if (known) return known;
  const lease = acquireSharedSampleBuffer(instrumentId, url, () =>
    inTurn(() => fetchInstalledSampleShape(instrumentId, url)),
  );
  try {
    const { length, sampleRate } = await lease.buffer;
    const shape = { length, sampleRate };
    shapes.set(url, shape);
    lastReadAt = performance.now();
    return shape;
  } finally {
    lease.release();
  }
}

let reading = 0;
const waiting: (() => void)[] = [];

async function inTurn<Result>(read: () => Promise<Result>): Promise<Result> {
  if (reading < READERS) reading += 1;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await read();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else reading -= 1;
  }
}

async function unlessStalled<Result>(work: Promise<Result>, message: string): Promise<Result> {
  const begun = performance.now();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stalled = new Promise<never>((_, reject) => {
    const look = () => {
      const idle = performance.now() - Math.max(begun, lastReadAt);
      if (idle >= STALL_MS) reject(new Error(message));
      else timer = setTimeout(look, STALL_MS - idle);
    };
    look();
  });
  try {
    return await Promise.race([work, stalled]);
  } finally {
    clearTimeout(timer);
  }
}
