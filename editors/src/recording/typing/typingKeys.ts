type Key = Pick<KeyboardEvent, "key" | "code">;

const LOWEST_PITCH = 48;

/** The pitch of each key before the octave is shifted: white keys in the middle row, black ones above. */
export const TYPING_KEY_PITCHES: ReadonlyMap<string, number> = new Map([
  ...Array.from("awsedftgyhujkolp;", (key, index) => [key, LOWEST_PITCH + index] as const),
  // The last key with Shift.
  [":", 64],
]);

export const OCTAVE_DOWN_KEY = "z";
export const OCTAVE_UP_KEY = "x";

/** A layout for another script has the letters where they are printed on the keys. */
export function typingKeyName({ key, code }: Key): string {
  const isAscii = /^[ -~]$/.test(key);
  const letter = isAscii ? undefined : /^Key([A-Z])$/.exec(code)?.[1];
  return (letter ?? key).toLowerCase();
}

export const UNIDENTIFIED_KEY_PREFIX = "unidentified:";

/** Stays the same while the key is down, whatever else is pressed meanwhile. */
export const typingKeyId = ({ key, code }: Key): string => code || `${UNIDENTIFIED_KEY_PREFIX}${key.toLowerCase()}`;

export const clampMidiPitch = (pitch: number): number => Math.min(127, Math.max(0, Math.round(pitch)));
