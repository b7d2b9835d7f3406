interface FakeMidiInput {
  /** Sends these bytes in one go. */
  send(...bytes: readonly number[]): void;
  unplug(): void;
}

/** Stands in for the computer's MIDI devices. There are none until a test plugs one in. */
export function createFakeMidiDevices() {
  const inputs = new Map<string, MIDIInput>();
  const access = { inputs, outputs: new Map(), onstatechange: null as (() => void) | null };
  return {
    /** Takes the place of `navigator.requestMIDIAccess`. */
    requestMIDIAccess: async () => access as unknown as MIDIAccess,
    plugIn(name: string): FakeMidiInput {
      const port = Object.assign(new EventTarget(), {
        id: name,
        name,
        manufacturer: "",
        type: "input",
        state: "connected",
        open: async () => {
          throw new Error("Another program holds the device");
        },
      }) as unknown as MIDIInput;
      inputs.set(name, port);
      access.onstatechange?.();
      return {
        send: (...bytes) =>
          port.dispatchEvent(Object.assign(new Event("midimessage"), { data: Uint8Array.from(bytes) })),
        unplug() {
          inputs.delete(name);
          access.onstatechange?.();
        },
      };
    },
  };
}
