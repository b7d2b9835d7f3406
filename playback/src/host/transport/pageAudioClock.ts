import { sleep } from "@corvane/page/time";

// The page makes no sound, but it needs a clock that runs as evenly as one: that of an audio context.

const RESUME_TIMEOUT_MS = 4000;
const RESUME_CHECK_MS = 50;

let clock: AudioContext | null = null;

export function getPageAudioClock(): AudioContext {
  if (!clock || clock.state === "closed") clock = createAudioContext();
  return clock;
}

export function tryGetPageAudioClock(): AudioContext | null {
  try {
    return getPageAudioClock();
  } catch {
    return null;
  }
}

/** In seconds. */
export const audioClockNow = (): number => getPageAudioClock().currentTime;

/** Browsers let the clock run only once the user has done something. Answers whether it runs. */
export async function resumePageAudioClock(timeoutMs = RESUME_TIMEOUT_MS): Promise<boolean> {
  try {
    const context = getPageAudioClock();
    const isSuspended = () => context.state === "suspended";
    const end = performance.now() + timeoutMs;
    // A browser that doesn't allow it yet neither resumes nor refuses: its promise stays open.
    if (isSuspended()) await Promise.race([context.resume(), sleep(timeoutMs)]);
    while (isSuspended() && performance.now() < end) await sleep(RESUME_CHECK_MS);
    return !isSuspended() && context.state !== "closed";
  } catch {
    return false;
  }
}

function createAudioContext(): AudioContext {
  const { AudioContext: Context, webkitAudioContext: OlderContext } = globalThis as typeof globalThis & {
    webkitAudioContext?: typeof AudioContext;
  };
  const Available = Context ?? OlderContext;
  if (!Available) throw new Error("No audio context is available in this environment.");
  return new Available({ latencyHint: "interactive" });
}
