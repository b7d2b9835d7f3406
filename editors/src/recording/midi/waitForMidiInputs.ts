/*
 * Waits until a MIDI input is there, after asking for permission if need be. In waitForMidiInputs,
 * a state listener, an interval, a timeout and the abort signal race to settle one promise. A
 * refusal or a timeout is returned as a failure, while an abort throws.
 */
import {
  getMidiInputAccess,
  hasMidiInputs,
  type MidiAccessFailure,
  type MidiAccessResult,
  type MidiInputAccess,
} from "./midiInputAccess.ts";
import { MIDI_DEVICE_POLL_INTERVAL_MS, MIDI_DEVICE_POLL_TIMEOUT_MS } from "./pollMidiDevices.ts";

const NO_INPUTS: MidiAccessFailure = {
  ok: false,
  code: "DEVICE_UNAVAILABLE",
  message: "No MIDI input devices are connected",
};

export const midiPermissionAbortError = (): DOMException =>
  new DOMException("MIDI permission wait aborted", "AbortError");

/** Asks for MIDI and gives the user time to plug something in. Fails only when it is aborted. */
export async function requestMidiInputPermission(
  signal: AbortSignal,
): Promise<MidiAccessResult | { readonly ok: true }> {
  const access = getMidiInputAccess();
  if (signal.aborted) throw midiPermissionAbortError();
  const result = await access.requestAccess();
  // The signal may have been aborted while the user was being asked; the result no longer matters
  // then.
  if (signal.aborted) throw midiPermissionAbortError();
  return result.ok ? waitForMidiInputs(access, signal) : result;
}

export async function waitForMidiInputs(
  access: MidiInputAccess,
  signal: AbortSignal,
): Promise<{ readonly ok: true } | MidiAccessFailure> {
  if (hasMidiInputs(access)) return { ok: true };
  if (signal.aborted) throw midiPermissionAbortError();
  const { promise, resolve, reject } = Promise.withResolvers<{ readonly ok: true } | MidiAccessFailure>();
  // subscribeState calls this at once, so an input that is already there needn't wait for the
  // interval.
  const check = () => hasMidiInputs(access) && resolve({ ok: true });
  const abort = () => reject(midiPermissionAbortError());
  signal.addEventListener("abort", abort);
  const stopWatching = access.subscribeState(check);
  const interval = setInterval(check, MIDI_DEVICE_POLL_INTERVAL_MS);
  const timeout = setTimeout(() => resolve(NO_INPUTS), MIDI_DEVICE_POLL_TIMEOUT_MS);
  try {
    // Awaited here, so that the cleanup runs after the promise has settled and not before.
    return await promise;
  } finally {
    clearTimeout(timeout);
    clearInterval(interval);
    stopWatching();
    signal.removeEventListener("abort", abort);
  }
}
