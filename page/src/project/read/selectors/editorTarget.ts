/*
 * Decides which clip or track an editor works on, and reads its text. A preferred target comes
 * first, then the stored one, then the active clip, then the selected track. Candidates are
 * checked against the entities, so a target that has been deleted gives way to the next. A track
 * with exactly one clip mostly stands for that clip, which `onlyClipOf` finds.
 */
import type { AppView } from "../../../appState/appView.ts";
import type { EditorTarget } from "../../../appState/selectionSlice.ts";
import { selectActiveEditTarget } from "./activeEditTarget.ts";
import { listTrackClipIds } from "./projectMembership.ts";

type EditorTargetView = Pick<AppView, "trackId" | "activeClipId" | "editorTarget" | "entities" | "lists">;
type ClipTarget = Extract<EditorTarget, { kind: "clip" }>;

/** A target, or the id of a track. */
type PreferredTarget = EditorTarget | string | null;

/** What an editor shows: what is preferred if it exists, else what the selection says. */
export function resolveEditorTarget(view: EditorTargetView, preferred: PreferredTarget = null): EditorTarget | null {
  const wanted = asTarget(preferred);
  if (wanted) {
    // With one clip, a preferred track opens that clip; with none or several, it stays a track.
    const onlyClip = wanted.kind === "track" ? onlyClipOf(view, wanted.trackId) : null;
    if (onlyClip) return onlyClip;
    if (isPresent(view, wanted)) return wanted;
  }
  // Taken as it was stored: a track isn't exchanged for its only clip here.
  if (view.editorTarget && isPresent(view, view.editorTarget)) return view.editorTarget;
  const { activeClipId, trackId } = view;
  const activeClip = activeClipId ? clipTarget(view, activeClipId) : null;
  if (activeClip) return activeClip;
  if (!view.entities.tracks.has(trackId)) return null;
  return onlyClipOf(view, trackId) ?? { kind: "track", trackId };
}

/** For editors of notes: only clips hold any. */
export function resolveClipEditorTarget(view: EditorTargetView, preferred: PreferredTarget = null): ClipTarget | null {
  const target = resolveEditorTarget(view, preferred);
  if (target?.kind === "clip") return target;
  // Reached when the target is a track or missing. With clips a and b on the track, an active b is
  // returned; if neither is active, the result is null rather than a guess.
  const trackId = target?.trackId ?? asTarget(preferred)?.trackId ?? view.trackId;
  const activeClip = view.activeClipId ? clipTarget(view, view.activeClipId) : null;
  return activeClip?.trackId === trackId ? activeClip : onlyClipOf(view, trackId);
}

/** The text that the target has by now; without a target, the one that the selection says. */
export function readTargetScript(view: EditorTargetView, target: EditorTarget | null): string {
  if (target?.kind === "clip") {
    // A clip that is gone falls back to the text of the selection; an empty script is kept, as
    // `??` only replaces a missing one.
    return view.entities.clips.get(target.clipId)?.ravoscript ?? selectActiveEditTarget(view).ravoscript;
  }
  if (!target?.trackId || target.trackId === view.trackId) return selectActiveEditTarget(view).ravoscript;
  return view.entities.tracks.get(target.trackId)?.ravoscript ?? "";
}

const asTarget = (preferred: PreferredTarget): EditorTarget | null =>
  typeof preferred === "string" ? { kind: "track", trackId: preferred } : preferred;

/**
 * A clip that has moved to another track no longer matches its old target.
 */
const isPresent = ({ entities }: EditorTargetView, target: EditorTarget): boolean =>
  target.kind === "clip"
    ? entities.clips.get(target.clipId)?.trackId === target.trackId
    : entities.tracks.has(target.trackId);

function clipTarget({ entities }: EditorTargetView, clipId: string): ClipTarget | null {
  const clip = entities.clips.get(clipId);
  return clip ? { kind: "clip", trackId: clip.trackId, clipId } : null;
}

function onlyClipOf(view: EditorTargetView, trackId: string): ClipTarget | null {
  // Ids [a] give a; [] and [a, b] give null.
  const [clipId, ...others] = listTrackClipIds(view, trackId);
  return clipId !== undefined && others.length === 0 ? { kind: "clip", trackId, clipId } : null;
}
