const NOTE_OFF = 0x80;
const NOTE_ON = 0x90;
const PITCH_BEND = 0xe0;
const RELEASE_VELOCITY = 64;
const WHEEL_MIDDLE = 64;

interface HeldNoteRelease {
  readonly input: MIDIInput;
  /** The note-off, or the wheel's way back, that the device never sent. */
  readonly data: Uint8Array;
}

/** Knows which keys are down on each device, and whether its pitch wheel is turned. */
export function createHeldMidiNotes() {
  const notesOf = new Map<MIDIInput, Map<string, Uint8Array>>();
  return {
    follow(input: MIDIInput, [status = 0, first = 0, second = 0]: Uint8Array): void {
      const kind = status & 0xf0;
      if (kind !== NOTE_ON && kind !== NOTE_OFF && kind !== PITCH_BEND) return;
      const channel = status & 0x0f;
      const notes = notesOf.get(input) ?? new Map<string, Uint8Array>();
      notesOf.set(input, notes);
      if (kind === PITCH_BEND) {
        notes.set(`${channel}:wheel`, Uint8Array.of(PITCH_BEND | channel, 0, WHEEL_MIDDLE));
        if (first === 0 && second === WHEEL_MIDDLE) notes.delete(`${channel}:wheel`);
      } else if (kind === NOTE_ON && second > 0) {
        notes.set(`${channel}:${first}`, Uint8Array.of(NOTE_OFF | channel, first, RELEASE_VELOCITY));
      } else {
        notes.delete(`${channel}:${first}`);
      }
    },
    /** Lets go of all that is held on the devices that are meant. */
    release(isMeant: (input: MIDIInput) => boolean): readonly HeldNoteRelease[] {
      const inputs = [...notesOf.keys()].filter(isMeant);
      return inputs.flatMap((input) => {
        const notes = [...notesOf.get(input)!.values()];
        notesOf.delete(input);
        return notes.map((data) => ({ input, data }));
      });
    },
  };
}
