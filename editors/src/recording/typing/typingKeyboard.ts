import type { KeyHandler, Latest } from "@corvane/page/keyboard";
import type { LiveNoteSource, LiveNoteSourceHub } from "./liveNoteSourceHub.ts";
import {
  clampMidiPitch,
  OCTAVE_DOWN_KEY,
  OCTAVE_UP_KEY,
  TYPING_KEY_PITCHES,
  typingKeyId,
  typingKeyName,
  UNIDENTIFIED_KEY_PREFIX,
} from "./typingKeys.ts";

const VELOCITY = 96;
const SHIFT_VELOCITY = 120;

/** Times are on the page's clock. */
export interface TypedNoteHandlers {
  readonly octaveOffset: number;
  readonly onOctaveOffsetChange: (offset: number) => void;
  readonly onNoteOn: (pitch: number, velocity: number, time: number) => void;
  readonly onNoteOff: (pitch: number, time: number) => void;
}

export interface TypingKeyboard extends Required<KeyHandler> {
  /** Lets keys be notes until what it answers is called, which also ends all that sound. */
  start(): () => void;
}

/** Plays the letters as a small piano. */
export function createTypingKeyboard(hub: LiveNoteSourceHub, latest: Latest<TypedNoteHandlers>): TypingKeyboard {
  let source: LiveNoteSource | null = null;
  /** By key: a note ends at the pitch at which it began, also when the octave has been shifted since. */
  const heldPitches = new Map<string, number>();

  function release(keyId: string, time: number) {
    const pitch = heldPitches.get(keyId);
    if (pitch === undefined) return;
    heldPitches.delete(keyId);
    source?.publishNoteOff(pitch, time);
    latest.current.onNoteOff(pitch, time);
  }
  function onReleaseAll() {
    for (const keyId of [...heldPitches.keys()]) release(keyId, performance.now());
  }

  return {
    start() {
      const started = hub.acquireSource();
      source = started;
      return () => {
        onReleaseAll();
        source = null;
        started.release();
      };
    },
    onKeyDown(event) {
      if (!source) return false;
      const { octaveOffset, onOctaveOffsetChange, onNoteOn } = latest.current;
      const name = typingKeyName(event);
      if (name === OCTAVE_DOWN_KEY || name === OCTAVE_UP_KEY) {
        onOctaveOffsetChange(octaveOffset + (name === OCTAVE_UP_KEY ? 1 : -1));
        return true;
      }
      const keyPitch = TYPING_KEY_PITCHES.get(name);
      if (keyPitch === undefined || event.repeat) return false;
      const keyId = typingKeyId(event);
      const time = event.timeStamp;
      // Its release got lost.
      release(keyId, time);
      const pitch = clampMidiPitch(keyPitch + 12 * octaveOffset);
      const velocity = event.shiftKey ? SHIFT_VELOCITY : VELOCITY;
      heldPitches.set(keyId, pitch);
      source.publishNoteOn(pitch, velocity, time);
      onNoteOn(pitch, velocity, time);
      return true;
    },
    onKeyUp(event) {
      const keyId = typingKeyId(event);
      // Without a code nobody can tell which key it was.
      const isKnown = event.code !== "" || heldPitches.has(keyId);
      const released = isKnown
        ? [keyId]
        : [...heldPitches.keys()].filter((held) => held.startsWith(UNIDENTIFIED_KEY_PREFIX));
      for (const each of released) release(each, event.timeStamp);
    },
    onReleaseAll,
  };
}
