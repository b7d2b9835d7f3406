/*
 * Ties the shared MIDI access to the life of a React view and hands messages to the handler of its
 * latest render.
 */
import { useEffect, useLayoutEffect, useRef } from "react";
import { followMidiInput, type MidiEventHandler } from "./followMidiInput.ts";
import { getMidiInputAccess } from "./midiInputAccess.ts";
import { midiStore } from "./midiSlice.ts";

/** Asks for MIDI when the view appears, and listens while it stays. */
export function useMidiAccess({ onMessage }: { readonly onMessage: MidiEventHandler }) {
  const latest = useRef(onMessage);
  useLayoutEffect(() => {
    latest.current = onMessage;
  });
  // Goes through the ref, so a new onMessage needs no new subscription.
  useEffect(() => followMidiInput(getMidiInputAccess(), (event, input) => latest.current(event, input)), []);
  return { midiAccess: midiStore.use.midiAccess() };
}
