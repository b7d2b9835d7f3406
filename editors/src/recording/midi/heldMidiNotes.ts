const NOTE_OFF = 0x80;
const NOTE_ON = 0x90;
const RELEASE_VELOCITY = 64;

interface HeldNoteRelease {
  readonly input: MIDIInput;
  /** The note-off that the device never sent. */
  readonly data: Uint8Array;
}

/** Knows which keys are down on each device. */
export function createHeldMidiNotes() {
  const notesOf = new Map<MIDIInput, Map<string, Uint8Array>>();
  return {
    follow(input: MIDIInput, [status = 0, pitch = 0, velocity = 0]: Uint8Array): void {
      const kind = status & 0xf0;
      if (kind !== NOTE_ON && kind !== NOTE_OFF) return;
      const channel = status & 0x0f;
      const notes = notesOf.get(input) ?? new Map<string, Uint8Array>();
      notesOf.set(input, notes);
      const key = `${channel}:${pitch}`;
      if (kind === NOTE_ON && velocity > 0) {
        notes.set(key, Uint8Array.of(NOTE_OFF | channel, pitch, RELEASE_VELOCITY));
      } else {
        notes.delete(key);
      }
    },
    /** Lets go of all keys of the devices that are meant. */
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
