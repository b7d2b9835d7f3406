/*
 * Fills in what a caller leaves out of a new clip with notes and hands the result to insertClip,
 * whose promise it returns. The notes are put in the active meter first, since both the stored
 * text and the default length come from that converted text.
 */
import { barsToBeats, EMPTY_RAVOSCRIPT } from "@corvane/midi-shared";
import { type ClipRecord, finiteOr, nextCopyDisplayName } from "@corvane/project-ops";
import { clampNumber } from "@corvane/sound-catalog";
import { getAppView } from "../../../appState/appView.ts";
import type { NewClip } from "../../core/commands/clipCommands.ts";
import { lengthForScript } from "../../read/notes/clipLength.ts";
import { getActiveMeter } from "../../read/notes/viewMeter.ts";
import { clipNamesOf, finiteBeat, inActiveMeter, SHORTEST_MIDI_CLIP_BEATS } from "./clipEditContext.ts";
import { type InsertOptions, insertClip } from "./insertClip.ts";

type MidiClipFields = Partial<
  Pick<NewClip, "name" | "ravoscript" | "startBeat" | "lengthBeats" | "contentOffsetBeats" | "asset" | "audioState">
>;

/** A clip on the track, long enough for its notes; an empty one has the length that the user has chosen for these. */
export function createMidiClip(
  trackId: string,
  { name, ravoscript = EMPTY_RAVOSCRIPT, startBeat, lengthBeats, contentOffsetBeats, ...sound }: MidiClipFields = {},
  options?: Omit<InsertOptions, "overwrite">,
): Promise<ClipRecord> {
  const text = inActiveMeter(ravoscript);
  // A request key doubles as the clip's id, so asking again with the same key names the same clip.
  // A length below the shortest is raised to it, even one that the caller gave.
  const clip = {
    ...sound,
    id: options?.requestKey ?? crypto.randomUUID(),
    trackId,
    name: nextCopyDisplayName(name?.trim() || "Clip", clipNamesOf(trackId)),
    ravoscript: text,
    startBeat: finiteBeat(startBeat),
    lengthBeats: Math.max(SHORTEST_MIDI_CLIP_BEATS, finiteOr(lengthBeats, lengthOfNewClip(text))),
    contentOffsetBeats: finiteBeat(contentOffsetBeats),
  };
  return insertClip(clip, options);
}

function lengthOfNewClip(ravoscript: string): number {
  const view = getAppView();
  const meter = getActiveMeter(view);
  // Whole bars from 1 to 16: a setting of 2.6 gives 3, and 40 gives 16.
  const bars = clampNumber(Math.round(view.activeCompositionSettings.defaultEmptyClipBars), 1, 16, 4);
  const emptyLength = barsToBeats(bars, meter);
  // Text of nothing but whitespace counts as empty.
  return ravoscript.trim() ? lengthForScript(ravoscript, emptyLength, meter) : emptyLength;
}
