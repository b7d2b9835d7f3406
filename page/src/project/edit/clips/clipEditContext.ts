// What clip edits are measured in: the open project's tempo and meter.

import { normalizeRavoScript } from "@corvane/midi-shared";
import { type ClipRecord, finiteOr, normalizeAudioProjectTempo } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { sessionMetadata } from "../../core/adoption/projectMetadata.ts";
import { currentProjectSession } from "../../core/projectSession.ts";
import { knownScript } from "../../read/notes/projectScript.ts";
import { getActiveTimeSignature } from "../../read/notes/viewMeter.ts";
import { listTrackClips } from "../../read/selectors/projectMembership.ts";

/** The engine keeps shorter ones too, but nobody makes them by hand. */
export const SHORTEST_MIDI_CLIP_BEATS = 1;

export const activeTempo = (): number => normalizeAudioProjectTempo(getAppView().activeCompositionSettings.tempo);

/** Without one that is only being dragged: for whoever writes it. */
export function savedTempo(): number {
  const session = currentProjectSession();
  return normalizeAudioProjectTempo(session && sessionMetadata(session)?.tempo);
}

/** As clips keep their text. */
export function inActiveMeter(ravoscript: string): string {
  const timeSignature = getActiveTimeSignature(getAppView());
  return knownScript(ravoscript, timeSignature)?.isNormal ? ravoscript : normalizeRavoScript(ravoscript, timeSignature);
}

/** A beat of the timeline, which begins at 0. */
export const finiteBeat = (beat: number | null | undefined, fallback = 0): number =>
  Math.max(0, finiteOr(beat, fallback));

export const trackClips = (trackId: string): readonly ClipRecord[] => listTrackClips(getAppView(), trackId);

export const clipNamesOf = (trackId: string): readonly string[] => trackClips(trackId).map(({ name }) => name);
