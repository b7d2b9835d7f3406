import { rewriteDuration } from "./duration.ts";
import { SHORTEST_EDITED_PIECE_BEATS } from "./overlaps.ts";
import { parseRavoScriptLine } from "./parser.ts";
import { type MeterOrUnits, resolveMeter } from "./timeSignature.ts";

/** Ends the notes there that ring on beyond `endBeats`. One that hardly begins before it stays as it is. */
export function endNotesBy(source: string, endBeats: number, meterOrUnits: MeterOrUnits): string {
  const meter = resolveMeter(meterOrUnits);
  const lines = source.split("\n").map((line) => {
    const element = parseRavoScriptLine(line, meter);
    if (element.type !== "note") return line;
    const { startBeats, durationBeats } = element.data;
    // The notation has thousandths, and a rounded one may not reach over the end again.
    const rest = Math.floor(1000 * (endBeats - startBeats)) / 1000;
    return rest < durationBeats && rest >= SHORTEST_EDITED_PIECE_BEATS ? rewriteDuration(line, rest) : line;
  });
  return lines.join("\n");
}
