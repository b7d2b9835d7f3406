/*
 * Plays key events into the typing keyboard and compares what its handlers are told with what the
 * hub publishes. Each test gets a fresh hub and a keyboard that has already been started.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createLiveNoteSourceHub, type LiveNoteEvent } from "./liveNoteSourceHub.ts";
import { createTypingKeyboard, type TypingKeyboard } from "./typingKeyboard.ts";

let octaveOffset: number;
let played: string[];
let published: LiveNoteEvent[];
let keyboard: TypingKeyboard;
let stop: () => void;
let hub: ReturnType<typeof createLiveNoteSourceHub>;

beforeEach(() => {
  octaveOffset = 0;
  played = [];
  published = [];
  hub = createLiveNoteSourceHub();
  vi.spyOn(console, "debug").mockImplementation(() => {});
  // Subscribed ahead of the one that collects, so `published` fills only if a failure doesn't stop
  // the others.
  hub.subscribe(() => {
    throw new Error("A listener that fails");
  });
  hub.subscribe((event) => published.push(event));
  // Read anew at each key, so an octave that was shifted by one key counts for the next.
  const latest = {
    get current() {
      return {
        octaveOffset,
        onOctaveOffsetChange: (offset: number) => {
          octaveOffset = offset;
        },
        onNoteOn: (pitch: number, velocity: number) => played.push(`+${pitch}/${velocity}`),
        onNoteOff: (pitch: number) => played.push(`-${pitch}`),
      };
    },
  };
  keyboard = createTypingKeyboard(hub, latest);
  stop = keyboard.start();
});

const key = (name: string, code = `Key${name.toUpperCase()}`, fields: Partial<KeyboardEvent> = {}) =>
  ({ key: name, code, repeat: false, shiftKey: false, timeStamp: 5, ...fields }) as KeyboardEvent;

// The pitch is 48 plus the key's place in the row plus 12 for each octave: "p" is 15 places up, so
// three octaves higher it is 48 + 15 + 36 = 99.
test.each([
  [0, key("a"), "+48/96"],
  [0, key("k"), "+60/96"],
  [0, key(";", "Semicolon"), "+64/96"],
  [0, key(":", "Semicolon", { shiftKey: true }), "+64/120"],
  [0, key("A", "KeyA", { shiftKey: true }), "+48/120"],
  [3, key("p"), "+99/96"],
  [-3, key("a"), "+12/96"],
  [0, key("ф", "KeyA"), "+48/96"],
  // Where the letter is printed counts only when the key has none of its own.
  [0, key("a", "KeyQ"), "+48/96"],
])("with the octave at %i, %o plays %s", (offset, event, note) => {
  octaveOffset = offset;
  expect(keyboard.onKeyDown(event)).toBe(true);
  expect(played).toEqual([note]);
});

test("a held key sounds once, and ends at its own pitch after the octave has changed", () => {
  keyboard.onKeyDown(key("a"));
  expect(keyboard.onKeyDown(key("a", "KeyA", { repeat: true }))).toBe(false);
  expect(keyboard.onKeyDown(key("q"))).toBe(false);
  // Octave keys are handled before repeats are turned away, so holding one goes on shifting.
  expect(keyboard.onKeyDown(key("x", "KeyX", { repeat: true }))).toBe(true);
  expect(octaveOffset).toBe(1);
  // The capital letter still ends the note, as the key is known by its code. The pitch stays 48,
  // though "a" would now begin at 60.
  keyboard.onKeyUp(key("A"));
  expect(played).toEqual(["+48/96", "-48"]);
  expect(published).toEqual([
    { type: "note_on", pitch: 48, velocity: 96, timeStampMs: 5 },
    { type: "note_off", pitch: 48, timeStampMs: 5 },
  ]);
});

test("keys without a place on the keyboard end together", () => {
  keyboard.onKeyDown(key("a", ""));
  keyboard.onKeyDown(key("s", ""));
  keyboard.onKeyDown(key("d"));
  keyboard.onKeyUp(key("Unidentified", ""));
  // The first three entries are the notes' beginnings. "d" has a code, so it sounds on.
  expect(played.slice(3)).toEqual(["-48", "-50"]);
});

test("when typing ends, so do its notes", () => {
  keyboard.onKeyDown(key("a"));
  expect(hub.available).toBe(true);
  stop();
  expect(played).toEqual(["+48/96", "-48"]);
  // The end of the note reaches the hub only because notes are released before the source is.
  expect(published.at(-1)).toMatchObject({ type: "note_off", pitch: 48 });
  expect(hub.available).toBe(false);
  expect(keyboard.onKeyDown(key("a"))).toBe(false);
});
