import { useEffect, useRef, useState } from "react";

const REVEAL_MS = 420;

/** True for a while after the key has changed, and for as long as it is held. */
export function useRevealWhileChanging(key: string, isHeld: boolean): boolean {
  const [isRevealed, setRevealed] = useState(false);
  const lastKey = useRef(key);
  useEffect(() => {
    if (lastKey.current === key && !isHeld) return;
    lastKey.current = key;
    setRevealed(true);
  }, [key, isHeld]);
  useEffect(() => {
    if (!isRevealed || isHeld) return undefined;
    const timer = setTimeout(() => setRevealed(false), REVEAL_MS);
    return () => clearTimeout(timer);
  }, [isRevealed, isHeld, key]);
  return isRevealed;
}
