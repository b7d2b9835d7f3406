import { parseRavoScriptLine, resolveMeter } from "@corvane/midi-shared";

/** A shorter pause passes for the end of the note. */
const HEARD_PAUSE_BEATS = 0.25;
const MAX_TOLD = 5;

/**
 * The lines of held notes that are silent from where another one of their pitch ends: a clip holds no two of them at
 * once, so a stab ends the pad that it is played into.
 */
export function brokenOffNotes(meant: string, written: string, timeSignature: string): string[] {
  const heard = Map.groupBy(notesOf(written, timeSignature), ({ pitch }) => pitch);
  const lines = notesOf(meant, timeSignature).flatMap(({ pitch, startBeats, durationBeats }) => {
    const end = startBeats + durationBeats;
    const ofPitch = heard.get(pitch) ?? [];
    const note = ofPitch.find((each) => each.startBeats === startBeats);
    if (!note || note.durationBeats >= durationBeats) return [];
    const later = ofPitch.filter((each) => each.startBeats > startBeats && each.startBeats < end);
    const lastEnd = Math.max(...later.map((each) => each.startBeats + each.durationBeats));
    return later.length > 0 && end - lastEnd > HEARD_PAUSE_BEATS ? note.sourceLine : [];
  });
  if (lines.length === 0) return [];
  const more = lines.length > MAX_TOLD ? ` and ${lines.length - MAX_TOLD} more` : "";
  const told = lines.slice(0, MAX_TOLD).join(", ") + more;
  return [`Held notes now end where another of their pitch begins, and don't go on behind it: ${told}.`];
}

const notesOf = (script: string, timeSignature: string) => {
  const meter = resolveMeter(timeSignature);
  return script.split("\n").flatMap((line) => {
    const element = parseRavoScriptLine(line, meter);
    return element.type === "note" && element.data.pitch !== undefined ? element.data : [];
  });
};
