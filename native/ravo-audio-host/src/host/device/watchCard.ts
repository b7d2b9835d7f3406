import { framesAhead, readFrames, type SoundRing } from "../live/soundRing.ts";

const CHECK_MS = 250;
/** A card that has taken nothing at so many checks is gone. Machines that sleep make no checks. */
const MAX_IDLE_CHECKS = 4;
/** One that was just opened may have to wake up first, or to find a loudspeaker without a wire. */
const MAX_WAKING_CHECKS = 20;
/** For a card that never began to play, the time to wake up is doubled at each further try, this often at most. */
const MAX_DOUBLINGS = 3;

/**
 * No card says that it has been unplugged, but it takes no more sound. The answer ends the watch. `vainTries` is how
 * often the card was opened before and never began.
 */
export function watchCard(ring: SoundRing, vainTries: number, onLost: (hasPlayed: boolean) => void): () => void {
  const maxWakingChecks = MAX_WAKING_CHECKS * 2 ** Math.min(vainTries, MAX_DOUBLINGS);
  let taken = readFrames(ring);
  let hasPlayed = false;
  let idleChecks = 0;
  const timer = setInterval(() => {
    const hasTaken = readFrames(ring) !== taken;
    taken = readFrames(ring);
    hasPlayed ||= hasTaken;
    idleChecks = !hasTaken && framesAhead(ring) > 0 ? idleChecks + 1 : 0;
    if (idleChecks === (hasPlayed ? MAX_IDLE_CHECKS : maxWakingChecks)) onLost(hasPlayed);
  }, CHECK_MS);
  return () => clearInterval(timer);
}
