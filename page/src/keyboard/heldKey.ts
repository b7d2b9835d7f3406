/** One press of a key, however often it repeats itself while it is held. */
export interface KeyPress {
  readonly code: string;
}

let press: KeyPress | null = null;

export const heldKey = (): KeyPress | null => press;

export function trackHeldKey(signal: AbortSignal): void {
  const options = { capture: true, signal };
  window.addEventListener(
    "keydown",
    ({ code, repeat }) => {
      if (!repeat || press?.code !== code) press = { code };
    },
    options,
  );
  for (const end of ["keyup", "pointerdown", "blur"]) window.addEventListener(end, () => (press = null), options);
}
