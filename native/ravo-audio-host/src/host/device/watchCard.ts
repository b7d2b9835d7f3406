import { framesAhead, readFrames, type SoundRing } from "../live/soundRing.ts";

const CHECK_MS = 250;
/** A card that has taken nothing at so many checks is gone. Machines that sleep make no checks. */
const MAX_IDLE_CHECKS = 4;
/**
 * One that was just opened may have to wake up first, or to find a loudspeaker without a wire. And a recording ends with its
 * card: on a busy machine, one that stops for a moment goes on.
 */
const MAX_PATIENT_CHECKS = 20;
/**
 * A card that was soon given up again gets twice the time at each further try, this often at most. The one that stands in
 * for none takes sound only every two seconds.
 */
const MAX_DOUBLINGS = 3;
/** What has played for so many checks was worth opening. */
const LASTING_CHECKS = 40;

/**
 * No card says that it has been unplugged, but it takes no more sound. The answer ends the watch. `vainTries` is how
 * often the card was opened before and didn't last.
 */
export function watchCard(
  ring: SoundRing,
  { vainTries, isRecording }: { vainTries: number; isRecording: () => boolean },
  onLost: (hasLasted: boolean) => void,
): () => void {
  const patience = 2 ** Math.min(vainTries, MAX_DOUBLINGS);
  let taken = readFrames(ring);
  let playedChecks = 0;
  let idleChecks = 0;
  let isLost = false;
  const timer = setInterval(() => {
    const hasTaken = readFrames(ring) !== taken;
    taken = readFrames(ring);
    if (hasTaken) playedChecks++;
    idleChecks = !hasTaken && framesAhead(ring) > 0 ? idleChecks + 1 : 0;
    const maxIdleChecks = playedChecks > 0 && !isRecording() ? MAX_IDLE_CHECKS : MAX_PATIENT_CHECKS;
    const wasLost = isLost;
    isLost = idleChecks >= maxIdleChecks * patience;
    if (isLost && !wasLost) onLost(playedChecks >= LASTING_CHECKS);
  }, CHECK_MS);
  return () => clearInterval(timer);
}
