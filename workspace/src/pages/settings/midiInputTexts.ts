interface MidiInputTexts {
  readonly description: string;
  readonly tooltip: string;
  /** What stands in the list without inputs. */
  readonly nothing: string;
}

const BLOCKED: MidiInputTexts = {
  description: "Your browser blocks MIDI. Allow it for this page, then reload the page.",
  tooltip: "MIDI permission blocked",
  nothing: "MIDI Blocked",
};

/** A computer without MIDI gives no access either, and then there is nothing that could be allowed. */
export function midiInputTexts(hasNoAccess: boolean, isRefused: boolean): MidiInputTexts {
  if (hasNoAccess && isRefused) return BLOCKED;
  const description = hasNoAccess
    ? "This computer has no MIDI yet. Connect your keyboard, then open the studio again."
    : "Choose a MIDI controller for live note recording.";
  return { description, tooltip: "MIDI input", nothing: "No MIDI" };
}
