// A key, a turn of the wheel and a double click say that a value has moved, but not for how long. Whoever uses them counts
// as holding the control until they have rested for a while: a touch that ended at once would leave nothing in its lane.

/** A key that is held down begins to repeat sooner. */
const REST_MS = 800;

interface RestingHand {
  readonly timer: ReturnType<typeof setTimeout>;
  readonly letGo: () => void;
}

const resting = new Map<string, RestingHand>();
const beginning = new Set<string>();

/** Call it when a movement begins. Answers whether the one before was still held. */
export function takeRestingHand(targetKey: string): boolean {
  beginning.add(targetKey);
  queueMicrotask(() => beginning.delete(targetKey));
  const hand = resting.get(targetKey);
  if (!hand) return false;
  clearTimeout(hand.timer);
  resting.delete(targetKey);
  hand.letGo();
  return true;
}

/** Whether a movement that ends now has only just begun, in the same stroke. */
export const isOneStroke = (targetKey: string): boolean => beginning.has(targetKey);

/** `end` comes when the hand has rested, unless it moves the control again: then `letGo` comes at that moment. */
export function restHand(targetKey: string, end: () => void, letGo: () => void): void {
  const timer = setTimeout(() => {
    resting.delete(targetKey);
    end();
  }, REST_MS);
  resting.set(targetKey, { timer, letGo });
}
