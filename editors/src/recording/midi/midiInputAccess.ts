/*
 * Holds the page's grant of Web MIDI and passes messages and device changes on to listeners. Both
 * requestAccess and subscribe go through grant or refuse, which set the shared access and
 * permission and then tell the state listeners. A message travels from an input's midimessage
 * event through parseMidiMessages to the message listeners, and inputs are attached only while
 * there is such a listener. Device changes arrive through onstatechange or, in the desktop
 * application, through polling as well; both run rescan.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { createRegistry } from "@corvane/page/store";
import { tellListeners } from "../tellListeners.ts";
import { parseMidiMessages } from "./parseMidiMessages.ts";
import { pollMidiDevices } from "./pollMidiDevices.ts";

/** Gets each message whole, with its time on the page's clock. */
export type MidiMessageListener = (data: Uint8Array, timeStamp: number, input: MIDIInput) => void;

interface MidiDevices {
  readonly inputs: readonly MIDIInput[];
  readonly outputs: readonly MIDIOutput[];
  readonly permission: "unknown" | "granted" | "denied";
}

export interface MidiAccessFailure {
  readonly ok: false;
  readonly code: "PERMISSION_DENIED" | "DEVICE_UNAVAILABLE";
  readonly message: string;
}
export type MidiAccessResult = { readonly ok: true; readonly deviceCount: number } | MidiAccessFailure;

/** The computer's MIDI devices, for everybody in the page who listens to them. */
export interface MidiInputAccess {
  /** Null until it is granted. */
  readonly access: MIDIAccess | null;
  readonly permission: MidiDevices["permission"];
  getDevices(): MidiDevices;
  /** Asks once for the whole page, and again only after a refusal. */
  requestAccess(): Promise<MidiAccessResult>;
  /** Fails without access. */
  subscribe(listener: MidiMessageListener): Promise<() => void>;
  /** Tells the listener at once, and then whenever a device comes or goes. */
  subscribeState(listener: (devices: MidiDevices) => void): () => void;
}

let shared: MidiInputAccess | null = null;

export function getMidiInputAccess(): MidiInputAccess {
  shared ??= createMidiInputAccess();
  return shared;
}

export const hasMidiInputs = (access: MidiInputAccess): boolean => access.getDevices().inputs.length > 0;

export function createMidiInputAccess(): MidiInputAccess {
  let access: MIDIAccess | null = null;
  let permission: MidiDevices["permission"] = "unknown";
  let request: Promise<MIDIAccess> | null = null;
  // Does nothing until grant starts a poll, so callers needn't ask whether one runs. The function
  // that pollMidiDevices returns just clears timers, so a second call does no harm.
  let stopPolling = () => {};
  const messageListeners = createRegistry<MidiMessageListener>();
  const stateListeners = createRegistry<(devices: MidiDevices) => void>();
  /** How to stop listening to each input. */
  const attached = new Map<MIDIInput, () => void>();

  const getDevices = (): MidiDevices =>
    Object.freeze({
      inputs: access ? [...access.inputs.values()] : [],
      outputs: access ? [...access.outputs.values()] : [],
      permission,
    });
  // Outputs count too: an output alone is enough to end the polling.
  const hasDevices = () => access !== null && access.inputs.size + access.outputs.size > 0;
  const tellState = () => tellListeners(stateListeners.snapshot(), getDevices());

  function rescan() {
    syncInputs();
    if (hasDevices()) stopPolling();
    tellState();
  }

  /** Listens to every input while anybody listens here. */
  function syncInputs() {
    // With no message listener the list is empty, so the loop below detaches whatever is attached.
    const inputs = messageListeners.snapshot().length > 0 ? getDevices().inputs : [];
    for (const input of inputs) {
      if (!attached.has(input)) attached.set(input, attach(input));
    }
    // A Map may lose the current entry while it is iterated; the remaining ones are still visited.
    for (const [input, detach] of attached) {
      if (inputs.includes(input)) continue;
      detach();
      attached.delete(input);
    }
  }

  function attach(input: MIDIInput): () => void {
    const onMessage = ({ data, timeStamp }: MIDIMessageEvent) => {
      // One event can hold several messages, and all of them get its time stamp. Null data gives
      // none.
      for (const message of parseMidiMessages(data ?? [])) {
        tellListeners(messageListeners.snapshot(), message, timeStamp, input);
      }
    };
    // One that another program holds can't be opened now; it may send later all the same.
    input.open().catch(() => {});
    input.addEventListener("midimessage", onMessage);
    return () => input.removeEventListener("midimessage", onMessage);
  }

  // Runs after each granted request, also a repeated one, since subscribe asks every time. The
  // poll of the run before is therefore stopped first, and a new one starts only while there still
  // is no device.
  function grant(granted: MIDIAccess): MidiAccessResult {
    access = granted;
    permission = "granted";
    granted.onstatechange = rescan;
    syncInputs();
    stopPolling();
    if (desktopBridge()?.isDesktop && !hasDevices()) stopPolling = pollMidiDevices(rescan);
    tellState();
    return { ok: true, deviceCount: granted.inputs.size };
  }

  function refuse(code: MidiAccessFailure["code"], message: string): MidiAccessResult {
    // Without MIDI on this machine, nothing is blocked that the user could allow.
    permission = code === "PERMISSION_DENIED" ? "denied" : "unknown";
    // Without this, the next call would await the same rejected promise instead of asking the
    // browser again.
    request = null;
    stopPolling();
    tellState();
    return { ok: false, code, message };
  }

  async function requestAccess(): Promise<MidiAccessResult> {
    if (!navigator.requestMIDIAccess) {
      return refuse("DEVICE_UNAVAILABLE", "Web MIDI is unavailable in this environment");
    }
    let granted: MIDIAccess;
    try {
      // Callers that come while the request is pending, or after it was granted, share its
      // promise.
      request ??= navigator.requestMIDIAccess({ sysex: false });
      granted = await request;
    } catch (error) {
      const message = (error instanceof Error && error.message) || "MIDI permission denied";
      // The message's text decides. "Permission denied" is a refusal, "No backend" leaves the
      // permission unknown. An error without a message gets the fallback text, which matches too.
      const isRefusal = /secur|denied|notallowed|permission/i.test(message);
      return refuse(isRefusal ? "PERMISSION_DENIED" : "DEVICE_UNAVAILABLE", message);
    }
    return grant(granted);
  }

  return {
    get access() {
      return access;
    },
    get permission() {
      return permission;
    },
    getDevices,
    requestAccess,
    async subscribe(listener) {
      const result = await requestAccess();
      if (!result.ok) throw new Error(result.message);
      const remove = messageListeners.add(listener);
      // The first listener attaches the inputs here, and removing the last one detaches them.
      syncInputs();
      return () => {
        remove();
        syncInputs();
      };
    },
    subscribeState(listener) {
      const remove = stateListeners.add(listener);
      // Only the new listener is told, as nothing has changed for the others.
      tellListeners([listener], getDevices());
      return remove;
    },
  };
}
