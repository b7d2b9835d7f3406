import { isBlackKey } from "../pianoRoll/index.ts";

/** C0. */
export const FALLING_NOTES_LOWEST_PITCH = 12;
/** C7. */
export const FALLING_NOTES_HIGHEST_PITCH = 96;

/** Of a white key's width, and of the keyboard's height. */
export const BLACK_KEY_SIZE = 0.6;

export interface KeyColumn {
  readonly pitch: number;
  readonly isBlack: boolean;
  /** Both in white keys. */
  readonly left: number;
  readonly width: number;
}

const whiteKeysBelow = (pitch: number): number =>
  Array.from({ length: pitch - FALLING_NOTES_LOWEST_PITCH }, (_, key) => FALLING_NOTES_LOWEST_PITCH + key).filter(
    (key) => !isBlackKey(key),
  ).length;

/** White keys side by side, and each black one over the line between its neighbours. */
export const KEY_COLUMNS: readonly KeyColumn[] = Array.from(
  { length: FALLING_NOTES_HIGHEST_PITCH - FALLING_NOTES_LOWEST_PITCH + 1 },
  (_, key) => {
    const pitch = FALLING_NOTES_LOWEST_PITCH + key;
    const left = whiteKeysBelow(pitch);
    return isBlackKey(pitch)
      ? { pitch, isBlack: true, left: left - BLACK_KEY_SIZE / 2, width: BLACK_KEY_SIZE }
      : { pitch, isBlack: false, left, width: 1 };
  },
);

export const WHITE_KEY_COUNT = KEY_COLUMNS.filter(({ isBlack }) => !isBlack).length;

/** None for a pitch that has no key. */
export const keyColumnOf = (pitch: number): KeyColumn | undefined => KEY_COLUMNS[pitch - FALLING_NOTES_LOWEST_PITCH];
