import { parseRavoScriptLine, resolveMeter } from "@corvane/midi-shared";

/** A shorter pause passes for the end of the note. */
const HEARD_PAUSE_BEATS = 0.25;
const MAX_TOLD = 5;

/**
 * The lines of held notes that fall silent where another one of their pitch ends: a clip holds no two of them at once, so
 * a stab ends the pad that it is played into.
 */
export function brokenOffNotes(meant: string, written: string, timeSignature: string): string[] {
  const heard = Map.groupBy(notesOf(written, timeSignature), ({ pitch }) => pitch);
  const broken = notesOf(meant, timeSignature).flatMap(({ pitch, startBeats, durationBeats }) => {
    const ofPitch = heard.get(pitch) ?? [];
    if (ofPitch.some((each) => each.startBeats === startBeats && each.durationBeats >= durationBeats)) return [];
    const end = startBeats + durationBeats;
    const meanwhile = ofPitch
      .filter((each) => each.startBeats >= startBeats && each.startBeats < end)
      .sort((one, other) => one.startBeats - other.startBeats);
    const pauses = meanwhile.map(
      (each, index) => (meanwhile[index + 1]?.startBeats ?? end) - each.startBeats - each.durationBeats,
    );
    return pauses.some((beats) => beats > HEARD_PAUSE_BEATS) ? meanwhile[0]!.sourceLine : [];
  });
  const lines = [...new Set(broken)];
  if (lines.length === 0) return [];
  const more = lines.length > MAX_TOLD ? ` and ${lines.length - MAX_TOLD} more` : "";
  const told = lines.slice(0, MAX_TOLD).join(", ") + more;
  return [
    `Held notes now end early, as another of their pitch begins with them or meanwhile, and they don't go on behind it: ${told}.`,
  ];
}

const notesOf = (script: string, timeSignature: string) => {
  const meter = resolveMeter(timeSignature);
  return script.split("\n").flatMap((line) => {
    const element = parseRavoScriptLine(line, meter);
    return element.type === "note" && element.data.pitch !== undefined ? element.data : [];
  });
};
