import { framesAhead, readFrames, type SoundRing } from "../live/soundRing.ts";

const CHECK_MS = 250;
/** A card that has taken nothing at so many checks is gone. Machines that sleep make no checks. */
const MAX_IDLE_CHECKS = 4;

/** No card says that it has been unplugged, but it takes no more sound. The answer ends the watch. */
export function watchCard(ring: SoundRing, onLost: () => void): () => void {
  let taken = readFrames(ring);
  let idleChecks = 0;
  const timer = setInterval(() => {
    const isIdle = readFrames(ring) === taken && framesAhead(ring) > 0;
    taken = readFrames(ring);
    idleChecks = isIdle ? idleChecks + 1 : 0;
    if (idleChecks === MAX_IDLE_CHECKS) onLost();
  }, CHECK_MS);
  return () => clearInterval(timer);
}
