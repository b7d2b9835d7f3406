import { claimSound, newSoundRing, renewals, type SoundRing, soundAt, writtenFrames } from "../live/soundRing.ts";
import { logError } from "../log.ts";
import type { InputChange } from "./cardProcessor.ts";
import { collectGarbage } from "./collectGarbage.ts";
import { findSameSound } from "./sameSound.ts";

/**
 * Two clocks differ by up to a 5000th, and a new stream has room for some 9 ms, so that this is soon enough. Many takes
 * are over by then.
 */
const FIRST_MS = 30_000;
/** A stream with less sound waiting in it, as a part of a buffer, has room for as long again as it has been open. */
const MIN_LEAD = 1 / 8;

/** In a steady tone, no place can be told from another. A new stream finds out first how late sound may come. */
const TRIES = 10;
const TRY_MS = 1000;

/** A microphone that works gives sound several times in this. One that was pulled out just before is still taken for it. */
const LOOK_MS = 100;
const LAST_FRAMES = 1024;

interface Source {
  disconnect(): void;
}

/** The card that plays. It takes what comes in whenever it asks for sound. */
export interface InputCard {
  /** Opens a stream of the microphone, and connects it to one of two places. */
  connect(place: number): Promise<Source>;
  tell(change: InputChange): void;
  /** Whether it can be opened while it is open. */
  canShare: boolean;
  /** What it gives at once. */
  inputFrames: number;
}

/**
 * A microphone whose clock is faster than the loudspeaker's gives more sound than is taken. The library keeps a few
 * hundredths of a second of it, and then loses a piece again and again. That never happens to a stream that is new, so one
 * takes over from the other, in the middle of the sound, where the microphone can be opened twice. Returns how to close it.
 */
export async function openFresh(
  ring: SoundRing,
  { connect, tell, canShare, inputFrames }: InputCard,
): Promise<() => void> {
  // Whatever is kept here stays open.
  const sources: (Source | null)[] = [await connect(0), null];
  let place = 0;
  let openedMs = performance.now();
  let isClosed = false;

  const end = (ended: number) => {
    const source = sources[ended];
    if (!source) return;
    sources[ended] = null;
    source.disconnect();
    setTimeout(collectGarbage, 100);
  };
  const minLead = MIN_LEAD * inputFrames;
  /** How far ahead the newer stream is, as far as that can be told. It takes over if that is enough. */
  const compare = async (newer: SoundRing): Promise<number> => {
    const before = renewals(ring);
    let lead = 0;
    for (let tries = 0; ; tries++) {
      await pause();
      if (isClosed || renewals(ring) > before || tries === TRIES) return lead;
      const found = findSameSound(ring, newer);
      if (!found) continue;
      lead = found.lead;
      if (lead < minLead) return lead;
      tell({ shift: found.shift });
    }
  };
  /** Returns when to do so next. */
  const renew = async (): Promise<number | undefined> => {
    if (!(await isSounding(ring)) || isClosed) return;
    const next = 1 - place;
    sources[next] = await connect(next);
    if (isClosed) {
      end(next);
      return;
    }
    const newer = newSoundRing();
    tell({ newer });
    const lead = await compare(newer);
    if (isClosed) return;
    const now = performance.now();
    const nextMs = (now - openedMs) * Math.min(1, minLead / Math.max(1, lead));
    // On a busy machine it may still be about to take over.
    if (!claimSound(newer)) [place, openedMs] = [next, now];
    tell({ newer: null });
    end(1 - place);
    return Math.max(FIRST_MS, nextMs);
  };

  let timer: NodeJS.Timeout | undefined;
  const plan = (ms = FIRST_MS) => {
    if (isClosed || !canShare) return;
    timer = setTimeout(() => {
      renew().then(plan, (error) => logError(`The audio input can't be opened anew: ${error.message}`));
    }, ms);
  };
  plan();
  return () => {
    isClosed = true;
    clearTimeout(timer);
    for (const opened of sources.keys()) end(opened);
  };
}

/** A microphone that is gone gives silence or nothing, and some systems end the whole program when it is opened again. */
async function isSounding(ring: SoundRing): Promise<boolean> {
  const before = writtenFrames(ring);
  await pause(LOOK_MS);
  const now = writtenFrames(ring);
  const last = soundAt(ring, now - LAST_FRAMES, LAST_FRAMES);
  return now !== before && last.some((channel) => channel.some((sample) => sample !== 0));
}

function pause(ms = TRY_MS): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
