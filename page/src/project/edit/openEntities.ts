// What an edit is asked to change. It is in the open project, or there is nothing to change.

import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../appState/appView.ts";

export function requireOpenProjectId(): string {
  const { projectId } = getAppView();
  if (!projectId) throw new Error("No project selected");
  return projectId;
}

export function requireTrack(trackId: string): TrackRecord {
  requireOpenProjectId();
  const track = getAppView().entities.tracks.get(trackId);
  if (!track) throw new Error(`Track not found: ${trackId}`);
  return track;
}

export function requireClip(clipId: string): ClipRecord {
  const clip = getAppView().entities.clips.get(clipId);
  if (!clip) throw new Error(`Clip not found: ${clipId}`);
  return clip;
}

/** Whoever has waited for the store must not change what another project shows by now. */
export const isStillOpen = (projectId: string): boolean => getAppView().projectId === projectId;
