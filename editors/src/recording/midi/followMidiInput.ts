// Keeps the "midi" slice equal to the devices, and hands on what the selected one plays.
import { pageLogger } from "@corvane/page/log";
import { createHeldMidiNotes } from "./heldMidiNotes.ts";
import type { MidiInputAccess } from "./midiInputAccess.ts";
import { type MidiDeviceRecord, type MidiEvent, midiStore } from "./midiSlice.ts";

export type MidiEventHandler = (event: MidiEvent, input: MIDIInput) => void;

/** Answers how to stop, also while access is still being asked for. */
export function followMidiInput(midi: MidiInputAccess, onMessage: MidiEventHandler): () => void {
  let isStopped = false;
  const stops: (() => void)[] = [];

  // Access and listening are awaited, so a stop may come before there is anything to end. What is
  // handed in after that is ended at once, since nobody goes through the list again.
  const keep = (stop: () => void) => (isStopped ? stop() : stops.push(stop));
  const { setMidiPermissionStatus, setMidiAccess, setLastMidiEvent, enableMidi, disableMidi } = midiStore.getState();

  function deny() {
    setMidiPermissionStatus("denied");
    disableMidi();
  }

  async function start() {
    setMidiPermissionStatus("prompt");
    const result = await midi.requestAccess();
    if (isStopped) return;
    setMidiAccess(midi.access);
    if (!result.ok) {
      deny();
      // A refusal also empties the device lists, and with them the choice.
      return refreshDevices(null);
    }
    keep(
      midi.subscribeState(({ permission }) => {
        // A request that succeeds doesn't set "granted" by itself: that is done here. A permission
        // that is withdrawn later empties the lists, and one that is given again fills them.
        if (permission === "denied") deny();
        if (permission === "granted") {
          setMidiPermissionStatus("granted");
          enableMidi();
        }
        refreshDevices(permission === "denied" ? null : midi.access);
      }),
    );
    const stopHearing = await hearMidiInput(midi, (event, input) => {
      setLastMidiEvent(event);
      onMessage(event, input);
    });
    keep(stopHearing);
  }

  // This is also reached when listening can't begin although access was given. That then counts as
  // a refusal.
  start().catch((error) => {
    pageLogger.warn("[useMidiAccess] MIDI access denied or unavailable", error);
    if (!isStopped) deny();
  });
  return () => {
    isStopped = true;
    for (const stop of stops) stop();
  };
}

/** Hands on what the selected device plays. Fails without access. */
export async function hearMidiInput(midi: MidiInputAccess, onMessage: MidiEventHandler): Promise<() => void> {
  const heldNotes = createHeldMidiNotes();
  const stopListening = await midi.subscribe((data, timeStamp, input) => {
    if (!isHeard(input)) return;
    heldNotes.follow(input, data);
    onMessage({ data, timeStamp }, input);
  });
  // Nobody else ends the notes of a keyboard that is unplugged, or no longer listened to, while keys are down.
  const stopWatching = midiStore.subscribe((now, before) => {
    // The lists are compared by identity, and refreshDevices builds new ones each time. A device
    // whose state alone has changed is therefore noticed too.
    if (now.selectedInputId === before.selectedInputId && now.availableInputs === before.availableInputs) return;
    // These go straight to `onMessage`: the device is gone or no longer chosen by now, and the
    // check on incoming messages would hold them back.
    for (const { input, data } of heldNotes.release((held) => !isConnected(held) || !isHeard(held))) {
      onMessage({ data, timeStamp: performance.now() }, input);
    }
  });
  return () => {
    stopListening();
    stopWatching();
  };
}

function isHeard({ id }: MIDIInput): boolean {
  // Null means that no device was chosen, and all are heard.
  const { selectedInputId } = midiStore.getState();
  return selectedInputId === null || selectedInputId === id;
}

const isConnected = ({ id }: MIDIInput): boolean =>
  midiStore.getState().availableInputs.some((device) => device.connected && device.id === id);

function refreshDevices(access: MIDIAccess | null): void {
  const midi = midiStore.getState();
  try {
    const inputs = access ? Array.from(access.inputs.values(), (port) => toMidiDeviceRecord(port, "input")) : [];
    const outputs = access ? Array.from(access.outputs.values(), (port) => toMidiDeviceRecord(port, "output")) : [];
    // `midi` still holds the choice as it was on entry. If the chosen "Keys" is unplugged, no
    // connected input matches it, the choice becomes null, and the remaining devices are heard.
    midi.setAvailableInputs(inputs);
    midi.setAvailableOutputs(outputs);
    // Whatever is plugged in is heard. To choose one for the user would silence the others, and the first is often no keyboard.
    midi.selectInput(inputs.find(({ id, connected }) => connected && id === midi.selectedInputId)?.id ?? null);
    midi.selectOutput(chooseDevice(outputs, midi.selectedOutputId));
  } catch (error) {
    pageLogger.warn("[useMidiAccess] Failed to refresh devices", error);
  }
}

export const toMidiDeviceRecord = (port: MIDIPort, type: MidiDeviceRecord["type"]): MidiDeviceRecord => ({
  id: port.id ?? "",
  name: port.name ?? "MIDI Device",
  ...(port.manufacturer && { manufacturer: port.manufacturer }),
  type,
  connected: (port.state ?? "connected") === "connected",
});

/**
 * Unlike an input, an output is chosen unasked: the selected one if it is connected, else the
 * first connected one, else the first in the list. With B selected but unplugged and A connected,
 * that is A. An empty list gives null.
 */
function chooseDevice(devices: readonly MidiDeviceRecord[], selectedId: string | null): string | null {
  const connected = devices.filter((device) => device.connected);
  const device = connected.find(({ id }) => id === selectedId) ?? connected[0] ?? devices[0];
  return device?.id ?? null;
}
